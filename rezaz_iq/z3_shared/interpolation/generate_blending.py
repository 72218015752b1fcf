#!/usr/bin/env python3
"""Writes the straight-line WeightedAdd and ScaleMessage of every message type in the tuning schemas.

Usage: generate_blending.py PROTOC TOP (TABLE SCHEMA...)...
For each TABLE, one source file in the current directory defines that dispatch table (interpolator_internals.h, which
also states the rules) with a row for every message of its schemas.
"""

import re
import subprocess
import sys
import tempfile
from pathlib import Path

from google.protobuf import descriptor_pb2, descriptor_pool
from google.protobuf.descriptor import FieldDescriptor

INTERNALS = "rezaz_iq/z3_shared/interpolation/interpolator_internals.h"


def load_schemas(protoc, top, paths):
    with tempfile.NamedTemporaryFile() as output:
        subprocess.run([protoc, "-I", top, "--include_imports", "-o", output.name, *paths], check=True)
        files = descriptor_pb2.FileDescriptorSet.FromString(Path(output.name).read_bytes()).file
    pool = descriptor_pool.DescriptorPool()
    for file in files:
        pool.AddSerializedFile(file.SerializeToString())
    return {path: pool.FindFileByName(str(Path(path).relative_to(top))) for path in paths}


def with_nested(messages):
    for message in messages:
        yield message
        yield from with_nested(message.nested_types)


def class_name(message):
    package = message.file.package
    return f"::{package.replace('.', '::')}::{message.full_name[len(package) + 1:].replace('.', '_')}"


def holds_float(message, visiting=()):
    return message not in visiting and any(is_blended(field, (*visiting, message)) for field in message.fields)


def is_blended(field, visiting=()):
    if field.type == FieldDescriptor.TYPE_MESSAGE:
        return holds_float(field.message_type, visiting)
    return field.type == FieldDescriptor.TYPE_FLOAT


def statements(field):
    """What WeightedAdd and what ScaleMessage do with the field."""
    name = field.name.lower()
    is_message = field.type == FieldDescriptor.TYPE_MESSAGE
    if field.label == FieldDescriptor.LABEL_REPEATED and not is_message:
        return f"WeightedAddFloats(src.{name}(), dst->mutable_{name}(), w);", f"ScaleFloats(msg->mutable_{name}(), w);"
    if field.label == FieldDescriptor.LABEL_REPEATED:
        return (
            f"if (src.{name}_size() == dst->{name}_size()) {{\n"
            f"    for (int i = 0; i < src.{name}_size(); ++i) WeightedAdd(src.{name}(i), dst->mutable_{name}(i), w);\n"
            "  }",
            f"for (auto& element : *msg->mutable_{name}()) ScaleMessage(&element, w);",
        )
    if is_message:  # For a member of a oneof, "has" says that the case is this member.
        return (
            f"if (src.has_{name}() && dst->has_{name}()) WeightedAdd(src.{name}(), dst->mutable_{name}(), w);",
            f"if (msg->has_{name}()) ScaleMessage(msg->mutable_{name}(), w);",
        )
    add, scale = f"dst->set_{name}(dst->{name}() + w * src.{name}());", f"msg->set_{name}(msg->{name}() * w);"
    if field.containing_oneof and len(field.containing_oneof.fields) > 1:  # A proto3 `optional` is alone in its oneof.
        sys.exit(f"{field.full_name}: a number cannot be a case of a oneof, as setting it would change the case")
    return add, scale


def reachable(messages):
    """The messages, and the types of their blended fields at any depth, each once."""
    found, pending = {}, list(messages)
    while pending:
        message = pending.pop()
        if found.setdefault(message.full_name, message) is message:
            types = (field.message_type for field in message.fields if field.message_type and is_blended(field))
            pending += [other for other in types if other.full_name not in found]
    return [found[name] for name in sorted(found)]


def signatures(message):
    name = class_name(message)
    return f"void WeightedAdd(const {name}& src, {name}* dst, float w)", f"void ScaleMessage({name}* msg, float w)"


def definitions(message):
    bodies = [statements(field) for field in message.fields if is_blended(field)]
    for routine, signature in enumerate(signatures(message)):
        yield from (f"{signature} {{", *(f"  {body[routine]}" for body in bodies), "}")


def table_source(table, schemas):
    rows = [message for schema in schemas for message in with_nested(schema.message_types_by_name.values())]
    messages = reachable(rows)
    return [
        "// Generated from the tuning schemas. Do not edit.",
        f'#include "{INTERNALS}"',
        *(f'#include "{schema.name.removesuffix(".proto")}.pb.h"' for schema in schemas),
        '#pragma GCC diagnostic ignored "-Wdeprecated-declarations"  // Deprecated fields are blended like the others.',
        "namespace rezaz {",
        "namespace {",
        *(f"{signature};" for message in messages for signature in signatures(message)),
        *(line for message in messages for line in definitions(message)),
        "}  // namespace",
        f"std::span<const InterpolatedType> {table}() {{",
        "  static constexpr InterpolatedType kRows[] = {",
        *(f'      MakeInterpolatedType<{class_name(row)}, WeightedAdd, ScaleMessage>("{row.full_name}"),' for row in rows),
        "  };",
        "  return kRows;",
        "}",
        "}  // namespace rezaz",
    ]


def main(protoc, top, *arguments):
    tables = {}
    for argument in arguments:
        if argument.endswith(".proto"):
            paths.append(argument)
        else:
            paths = tables[argument] = []
    schemas = load_schemas(protoc, top, [path for paths in tables.values() for path in paths])
    for table, paths in tables.items():
        file_name = re.sub(r"(?<!^)(?=[A-Z])", "_", table).lower() + ".cc"
        Path(file_name).write_text("\n".join(table_source(table, [schemas[path] for path in paths])) + "\n")


if __name__ == "__main__":
    main(*sys.argv[1:])
