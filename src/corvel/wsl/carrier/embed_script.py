"""Writes a script as Base64 into a C++ header. It travels on a command line of Windows, which holds
32,767 characters.

usage: embed_script.py SCRIPT OUTPUT
"""
import base64
import os
import sys

script, output = sys.argv[1:]
text = base64.b64encode(open(script, "rb").read()).decode()
if len(text) > 20_000:
    sys.exit(f"{script} is too long for a command line: {len(text)} characters")
os.makedirs(os.path.dirname(output), exist_ok=True)
lines = "\n".join(f'"{text[at : at + 90]}"' for at in range(0, len(text), 90))
with open(output, "w") as header:
    header.write(f"constexpr char carrier_script[] =\n{lines};\n")
