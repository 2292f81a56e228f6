"""Writes font files into a C++ header, with their families renamed in the files themselves.

usage: embed_fonts.py OUTPUT ["NEW FAMILY="]FILE...
"""
import os
import struct
import sys


def rename(font, family):
    directory = range(12, 12 + 16 * struct.unpack_from(">H", font, 4)[0], 16)
    entry = next(at for at in directory if font[at : at + 4] == b"name")
    start = struct.unpack_from(">L", font, entry + 8)[0]
    count, storage = struct.unpack_from(">HH", font, start + 2)

    records, old_family = [], None
    for at in range(start + 6, start + 6 + 12 * count, 12):
        *key, length, offset = struct.unpack_from(">6H", font, at)
        text = font[start + storage + offset :][:length]
        encoding = "latin-1" if key[0] == 1 else "utf-16-be"
        records.append((key, encoding, text.decode(encoding)))
        if key[3] == 1:
            old_family = records[-1][2]

    header, strings = struct.pack(">HHH", 0, count, 6 + 12 * count), b""
    for key, encoding, text in records:
        if key[3] in (1, 3, 4, 6, 16):  # family, unique, full and PostScript names
            text = text.replace(old_family, family)
            text = text.replace(old_family.replace(" ", ""), family.replace(" ", ""))
        data = text.encode(encoding)
        header += struct.pack(">6H", *key, len(data), len(strings))
        strings += data
    # The new table stands at the end of the file; the old one is left behind.
    font += b"\0" * (-len(font) % 4)
    struct.pack_into(">LL", font, entry + 8, len(font), len(header + strings))
    return font + header + strings


output, *fonts = sys.argv[1:]
os.makedirs(os.path.dirname(output), exist_ok=True)
with open(output, "w") as header:
    table = os.path.basename(output).removesuffix(".h")
    header.write('#include "platform/text/embedded/font_file.h"\n')
    header.write(f"constexpr platform::text::FontFile {table}[] = {{\n")
    for family, _, path in (font.rpartition("=") for font in fonts):
        font = bytearray(open(path, "rb").read())
        if family:
            font = rename(font, family)
        lines = (font[at : at + 64].hex("x") for at in range(0, len(font), 64))
        text = "\n".join('"\\x' + line.replace("x", "\\x") + '"' for line in lines)
        header.write(f'{{"{os.path.basename(path)}",\n{{{text}, {len(font)}}}}},\n')
    header.write("};\n")
