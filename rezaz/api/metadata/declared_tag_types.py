#!/usr/bin/env python3
"""Writes declared_tag_types.h, by which the compiler knows the type of each metadata tag.

Usage: declared_tag_types.py FILE... The files hold the tags' enumerators and the rows of their tables.
"""

import re
import sys
from pathlib import Path

text = "".join(Path(name).read_text() for name in sys.argv[1:])
numbers = dict(re.findall(r"^\s*(\w+) =\s+(0x[0-9a-f]+),", text, re.MULTILINE))
rows = re.findall(r'\{(\w+),\s+"[^"]*",\s+(TYPE_\w+)', text)
cases = "".join(f"    case {numbers[tag]}: return {type_name};\n" for tag, type_name in rows)

Path("declared_tag_types.h").write_text(f"""#pragma once
#include <cstdint>
#include "platform/android/metadata/camera_metadata.h"
namespace rezaz {{
// -1 for an unknown tag.
constexpr int DeclaredTypeOfTag(uint32_t tag) {{
  switch (tag) {{
{cases}    default: return -1;
  }}
}}
}}  // namespace rezaz
""")
