#!/usr/bin/env python3
"""Writes entities.inc, the names that HTML has for characters: entities.py > entities.inc"""
from html.entities import html5

print("// Written by entities.py. A name, a space, the characters and a line feed, for each.")
line = ""
for name in sorted(name for name in html5 if name.endswith(";")):
    text = "".join(f"\\u{ord(c):04X}" if ord(c) < 0x10000 else f"\\U{ord(c):08X}"
                   for c in html5[name])
    # Characters of ASCII can't be written by their numbers.
    if all(ord(c) < 0x80 for c in html5[name]):
        text = "".join(f"\\{ord(c):03o}" for c in html5[name])
    elif any(ord(c) < 0x80 for c in html5[name]):
        text = "".join(f"\\{ord(c):03o}" if ord(c) < 0x80 else f"\\u{ord(c):04X}"
                       for c in html5[name])
    entry = f"{name[:-1]} {text}\\n"
    if len(line) + len(entry) > 96:
        print(f'"{line}"')
        line = ""
    line += entry
print(f'"{line}"')
