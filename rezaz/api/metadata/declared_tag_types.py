#!/usr/bin/env python3
"""Writes a function by which the compiler knows the type of each metadata tag.

Usage: declared_tag_types.py OUTPUT NAMESPACE TYPE FILE... TYPE is the tags' enumeration, or uint32_t; the files hold
the enumerators and the rows of their tables. The platform's tags and the vendor's have a header each, so that a new
vendor tag recompiles only what names vendor tags.
"""

import re
import sys
from pathlib import Path

output, namespace, tag_type, *files = sys.argv[1:]
text = "".join(Path(name).read_text() for name in files)
numbers = dict(re.findall(r"^\s*(\w+) =\s+(0x[0-9a-f]+),", text, re.MULTILINE))
rows = re.findall(r'\{(\w+),\s+"[^"]*",\s+(TYPE_\w+)', text)
declaration = "" if tag_type == "uint32_t" else f"enum {tag_type} : uint32_t;\n"
cases = "".join(f"    case {numbers[tag]}: return {type_name};\n" for tag, type_name in rows)

Path(output).write_text(f"""#pragma once
#include <cstdint>
#include "platform/android/metadata/camera_metadata.h"
namespace {namespace} {{
{declaration}// -1 for an unknown tag.
constexpr int DeclaredTypeOfTag({tag_type} tag) {{
  switch (uint32_t{{tag}}) {{
{cases}    default: return -1;
  }}
}}
}}  // namespace {namespace}
""")
