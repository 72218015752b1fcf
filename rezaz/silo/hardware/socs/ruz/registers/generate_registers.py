#!/usr/bin/env python3
"""Makes the statistics engine's register classes from their table, whose format z3aa.regs explains.

Usage: generate_registers.py TABLE. Writes into the current directory
  ruz_z3aa_regvals.{h,cc}          the packed layouts: the records, and each group's in native_b0 and native_pro;
  ruz_z3aa_generic_regvals.{h,cc}  the groups' unpacked fields with their conversions, and the register sets.
With --model it writes z3aa_fields.h instead: the positions of the kPro fields, for the simulated engine.
"""

import re
import sys
from dataclasses import dataclass, field
from pathlib import Path

FOLDER = "rezaz/silo/hardware/socs/ruz/registers"
REVISIONS = (("kB0", "native_b0"), ("kPro", "native_pro"))
INTEGER_BITS = {"bool": 1} | {f"{sign}{bits}": bits for sign in "ui" for bits in (8, 16, 32, 64)}
PRINTER_DECLARATIONS = ("void Print(std::ostream& out, int indent) const;", "std::string ToString() const;")


@dataclass
class Position:
    bit: int
    width: int
    count: int
    stride: int

    def __str__(self):
        return f"{{{self.bit}, {self.width}, {self.count}, {self.stride}}}"


@dataclass
class Row:
    name: str
    type: str
    count: int  # 0: no array
    positions: list  # one for each layout; None where it lacks the field

    @property
    def camel(self):
        return "".join(word.capitalize() for word in self.name.split("_"))

    @property
    def is_integer(self):
        return self.type in INTEGER_BITS

    @property
    def cpp_type(self):
        if not self.is_integer or self.type == "bool":
            return self.type
        return f"{'uint' if self.type[0] == 'u' else 'int'}{self.type[1:]}_t"


@dataclass
class Block:
    kind: str
    name: str
    sizes: list
    from_b0: bool
    comment: list
    rows: list = field(default_factory=list)


@dataclass
class PlacedField:
    """A field of one layout."""

    row: Row
    position: Position
    owner: str  # the class that declares it
    path: str  # how the group reaches its unpacked value


def parse_position(text, count):
    if text == "-":
        return None
    match = re.fullmatch(r"(\d+)\.(\d+):(\d+)(?:\+(\d+)(?:\*(\d+))?)?", text)
    if not match or bool(match[4]) != bool(count) or int(match[2]) > 31 or int(match[5] or 0) > count:
        raise ValueError(f"bad position {text}")
    return Position(32 * int(match[1]) + int(match[2]), int(match[3]), int(match[5] or count or 1), int(match[4] or 0))


def parse_row(name, type_text, *positions):
    type_name, _, count = type_text.rstrip("]").partition("[")
    row = Row(name, type_name, int(count or 0), [parse_position(text, int(count or 0)) for text in positions])
    if row.is_integer and any(p and p.width > INTEGER_BITS[row.type] for p in row.positions):
        raise ValueError(f"{name} is wider than its type")
    return row


def parse(path):
    blocks, comment = {}, []
    for number, line in enumerate(Path(path).read_text().splitlines(), 1):
        words = line.split()
        try:
            if not words:
                comment = []
            elif words[0] == "#":
                comment.append("//" + line.strip()[1:])
            elif line.startswith(" "):
                block.rows.append(parse_row(*words))
            elif words[0] in ("group", "record", "sequence", "fields"):
                sizes = [int(word) for word in words[2:] if word != "from_b0"]
                block = blocks[words[1]] = Block(words[0], words[1], sizes, "from_b0" in words, comment)
            else:
                raise ValueError(f"unknown kind {words[0]}")
        except (ValueError, TypeError, IndexError) as error:
            sys.exit(f"{path}:{number}: {error}")
    return blocks


def placed_fields(blocks, block, layout, path=""):
    """The fields that one layout of the block has, including those of its members."""
    for row in block.rows:
        if not row.positions:
            yield from placed_fields(blocks, blocks[row.type], layout, f"{path}{row.name}.")
        elif row.positions[layout]:
            yield PlacedField(row, row.positions[layout], block.name, path + row.name)


def indented(lines):
    return [f"  {line}" for line in lines]


def packed_accessors(placed):
    row, position, value_type = placed.row, placed.position, placed.row.cpp_type
    if not row.is_integer:
        copy = f"std::memcpy(GetNativeData() + {position.bit // 8}, value.GetNativeData(), {position.width // 8});"
        return [
            f"static_assert({value_type}::GetNativeSize() * 8 == {position.width});",
            f"void Set{row.camel}(const {value_type}& value) {{ {copy} }}",
        ]
    index, bit = [], position.bit
    if row.count:
        index, bit = ["int index"], f'ElementBit({position}, index, "{row.name}", "{placed.owner}")'
    return [
        f"{value_type} Get{row.camel}({''.join(index)}) const {{ return Get<{value_type}>({bit}, {position.width}); }}",
        f"void Set{row.camel}({', '.join([*index, f'{value_type} value'])}) {{ Set({bit}, {position.width}, value); }}",
    ]


def packed_class(blocks, block, layout, more=()):
    members = [line for placed in placed_fields(blocks, block, layout) for line in packed_accessors(placed)]
    head = f"class {block.name} : public RegisterImage<{block.sizes[layout]}> {{"
    return [*block.comment, head, " public:", *indented([*members, *more]), "};", ""]


def layout_checks(blocks, block, layout, name):
    fields = ", ".join(str(placed.position) for placed in placed_fields(blocks, block, layout))
    size = block.sizes[layout]
    return [
        f"static_assert(sizeof({name}) == {size});",
        f'static_assert(FieldsFit<{size}>({{{fields}}}), "fields of {name} overlap or leave the layout");',
        "",
    ]


def printer(block):
    def statement(row):
        if block.kind != "record":
            return f'print.Field("{row.name}", {row.name});'
        if row.count:
            return f'print.List("{row.name}", {row.count}, [this](int i) {{ return Get{row.camel}(i); }});'
        return f'print.Field("{row.name}", Get{row.camel}());'

    return [
        f"void {block.name}::Print(std::ostream& out, int indent) const {{",
        *indented(["RegisterPrinter print(out, indent);", *map(statement, block.rows)]),
        "}",
        f'std::string {block.name}::ToString() const {{ return RegistersToString("{block.name}", *this); }}',
        "",
    ]


def unpacked_accessors(row):
    index, element = (["int index"], f"{row.name}[index]") if row.count else ([], row.name)
    return [
        f"{row.cpp_type} Get{row.camel}({''.join(index)}) const {{ return {element}; }}",
        f"void Set{row.camel}({', '.join([*index, f'{row.cpp_type} value'])}) {{ {element} = value; }}",
    ]


def unpacked_class(block, more=(), private=()):
    def declaration(row):
        return f"std::array<{row.cpp_type}, {row.count}> {row.name}{{}};" if row.count else f"{row.cpp_type} {row.name}{{}};"

    accessors = [line for row in block.rows if row.is_integer for line in unpacked_accessors(row)]
    public = indented([*more, *PRINTER_DECLARATIONS, *accessors, *map(declaration, block.rows)])
    hidden = [" private:", *indented(private)] if private else []
    return [*block.comment, f"class {block.name} {{", " public:", *public, *hidden, "};", ""]


def group_class(block):
    more = [
        "// Bits that no field covers stay as they are if the image is of this revision already.",
        "void ConvertToNative(Z3aaRegisterRevision revision);",
        "// These are fatal before the first conversion.",
        f'uint64_t GetNativeSize() const {{ return native_.size("{block.name}"); }}',
        f'uint8_t* GetNativeData() {{ return native_.data("{block.name}"); }}',
        f'const uint8_t* GetNativeData() const {{ return native_.data("{block.name}"); }}',
    ]
    if block.from_b0:
        more.append(f"void SetFromNativeB0(const native_b0::{block.name}& image);")
    return unpacked_class(block, more, [f"NativeStorage<native_b0::{block.name}, native_pro::{block.name}> native_;"])


def for_each_element(placed, scalar, element):
    """One statement for each element, so that every position is a constant."""
    return [element(i) for i in range(placed.position.count)] if placed.row.count else [scalar]


def conversions(blocks, block):
    lines = [f"void {block.name}::ConvertToNative(Z3aaRegisterRevision revision) {{"]
    for layout, (revision, namespace) in enumerate(REVISIONS):
        body = [f"auto& image = native_.Select<{namespace}::{block.name}>();"]
        for placed in placed_fields(blocks, block, layout):
            setter, path = f"image.Set{placed.row.camel}", placed.path
            body += for_each_element(placed, f"{setter}({path});", lambda i: f"{setter}({i}, {path}[{i}]);")
        lines += indented([f"if (revision == Z3aaRegisterRevision::{revision}) {{", *indented(body), "}"])
    lines += ["}", ""]

    if block.from_b0:
        lines.append(f"void {block.name}::SetFromNativeB0(const native_b0::{block.name}& image) {{")
        for placed in placed_fields(blocks, block, 0):
            getter, path = f"image.Get{placed.row.camel}", placed.path
            lines += indented(for_each_element(placed, f"{path} = {getter}();", lambda i: f"{path}[{i}] = {getter}({i});"))
        lines += ["}", ""]
    return lines


def packed_files(blocks):
    header, source = [], []
    for block in blocks.values():
        if block.kind == "record":
            header += packed_class(blocks, block, 0, PRINTER_DECLARATIONS)
            source += layout_checks(blocks, block, 0, block.name) + printer(block)
        elif block.kind == "sequence":
            header += unpacked_class(block, [
                f"static constexpr uint64_t GetNativeSize() {{ return {block.sizes[0]}; }}",
                "const uint8_t* GetNativeData() const { return reinterpret_cast<const uint8_t*>(this); }",
            ])
            source += [f"static_assert(sizeof({block.name}) == {block.sizes[0]});", *printer(block)]
    for layout, (_, namespace) in enumerate(REVISIONS):
        header += [f"namespace {namespace} {{", ""]
        for block in blocks.values():
            if block.kind == "group":
                header += packed_class(blocks, block, layout)
                source += layout_checks(blocks, block, layout, f"{namespace}::{block.name}")
        header += [f"}}  // namespace {namespace}", ""]
    return header, source


def unpacked_files(blocks):
    header, source = [], []
    for block in blocks.values():
        if block.kind == "group":
            header += group_class(block)
            source += conversions(blocks, block) + printer(block)
        elif block.kind == "fields":
            header += unpacked_class(block)
            source += printer(block)
    return header, source


def write_pair(stem, own_includes, header, source):
    def write(suffix, preamble, body):
        lines = ["// Generated from z3aa.regs. Do not edit.", *preamble, "", "namespace rezaz {", "", *body]
        Path(stem + suffix).write_text("\n".join([*lines, "}  // namespace rezaz", ""]))

    def includes(*names):
        return [f'#include "{FOLDER}/{name}.h"' for name in names]

    standard = [f"#include <{name}>" for name in ("array", "cstdint", "cstring", "iosfwd", "string")]
    write(".h", ["#pragma once", "", *standard, "", *includes(*own_includes)], header)
    write(".cc", includes(stem, "register_printer"), source)


def write_model_header(blocks):
    lines = [
        "// Generated from z3aa.regs. Do not edit.",
        "#pragma once",
        '#include "platform/imaging_driver/models/z3aa/shadow_set.h"',
    ]
    for block in blocks.values():
        if block.kind not in ("group", "record"):
            continue
        name = re.sub(r"(?<!^)(?=[A-Z])", "_", re.sub(r"(Configs?)?Value$", "", block.name)).lower()
        lines.append(f"namespace imaging_driver::z3aa::{name} {{")
        for placed in placed_fields(blocks, block, 1 if block.kind == "group" else 0):
            row, position = placed.row, placed.position
            if row.is_integer:
                values = f"{position.bit}, {position.width}, {position.stride}, {str(row.type[0] == 'i').lower()}"
                lines.append(f"inline constexpr Field k{row.camel.removeprefix('Sw')}{{{values}}};")
        lines.append("}")
    Path("z3aa_fields.h").write_text("\n".join([*lines, ""]))


def main():
    blocks = parse(sys.argv[1])
    if "--model" in sys.argv:
        return write_model_header(blocks)
    write_pair("ruz_z3aa_regvals", ["register_image"], *packed_files(blocks))
    write_pair("ruz_z3aa_generic_regvals", ["native_storage", "ruz_z3aa_regvals"], *unpacked_files(blocks))


if __name__ == "__main__":
    main()
