#!/usr/bin/env python3
"""Prints the formulas in the documentation of Debian's python3-scipy, one a line: real ones to try.

usage: scipy_formulas.py [COUNT]
"""
import ast
import pathlib
import re
import sys


def texts_of(file):
    if file.suffix == ".so":  # compiled modules have their documentation in them, too
        yield file.read_bytes().decode("utf-8", "replace")
        return
    for node in ast.walk(ast.parse(file.read_text())):
        if isinstance(node, ast.Constant) and isinstance(node.value, str):
            yield node.value


count = int(sys.argv[1]) if len(sys.argv) > 1 else None
formulas = {}  # in their order
for file in sorted(pathlib.Path("/usr/lib/python3/dist-packages/scipy").rglob("*")):
    if file.suffix in (".py", ".so"):
        for text in texts_of(file):
            for formula in re.findall(r":math:`([^`\0]+)`", text):
                formulas[" ".join(formula.split())] = None
if not formulas:
    sys.exit("scipy_formulas: there are none: is python3-scipy installed?")
print("\n".join(list(formulas)[:count]))
