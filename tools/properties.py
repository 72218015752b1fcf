#!/usr/bin/env python3
"""Lists the system properties that the sources declare, with type, default, purpose and place.

Usage: properties.py [WORD]... With words, only the properties whose name or purpose holds all of them.
"""

import re
import signal
import sys

from folders import TOP, is_test_code, source_files

TEXT = r'(?:"(?:[^"\\]|\\.)*"\s*)+'
# A constant of its own, or a row of a table, whose type then follows from its default.
DECLARATION = re.compile(
    rf'(?:Property<(?P<type>[\w:]+)>\s*\w*\s*=?\s*)?\{{\s*(?P<name>"[a-z]+\.[\w.]+"\s*(?:{TEXT})?),'
    rf'\s*(?P<default>{TEXT}|[^"{{}};]+?),\s*(?P<purpose>{TEXT}),?\s*\}}')


def joined(literals):
    return "".join(re.findall(r'"((?:[^"\\]|\\.)*)"', literals)).replace('\\"', '"')


def properties():
    for path in source_files():
        text = (TOP / path).read_text()
        if is_test_code(path) or "Property<" not in text or path.name == "property.h":
            continue
        for found in DECLARATION.finditer(text):
            default = " ".join(found["default"].split())
            type_name = found["type"] or ("bool" if default in ("true", "false") else "number")
            yield joined(found["name"]), type_name.replace("std::", ""), default, joined(found["purpose"]), path


def main(words):
    signal.signal(signal.SIGPIPE, signal.SIG_DFL)  # so that it ends quietly with `head` or a pager
    for name, type_name, default, purpose, path in sorted(set(properties())):
        if all(word in name or word in purpose for word in words):
            print(f"{name}  ({type_name}, {default})\n    {purpose}\n    {path}")


if __name__ == "__main__":
    main(sys.argv[1:])
