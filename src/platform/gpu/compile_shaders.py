#!/usr/bin/env python3
"""Turns HLSL into what the driver takes.

compile_shaders.py SOURCE_ROOT NAMESPACE RECORDS_HEADER OUTPUT FILE.hlsl...

Every function whose name ends in _vs or _ps is a vertex or a pixel shader. OUTPUT
becomes a C++ header with the text of each as a constant of its name, and with
assertions that the records of RECORDS_HEADER, which the shaders include too, lie
in memory as the shader compiler expects them.
"""
import json
import pathlib
import re
import subprocess
import sys
import tempfile

STAGES = {"vs": "vert", "ps": "frag"}
SAMPLERS = 2  # registers s0 and s1; see Context::set_texture


def run(*command):
    done = subprocess.run(command, capture_output=True, text=True)
    if done.returncode:
        sys.exit(f"{' '.join(command)}\n{done.stdout}{done.stderr}")
    return done.stdout


def place_samplers(glsl, reflection):
    """OpenGL has one unit for each texture with its sampler: t * SAMPLERS + s."""
    textures = {t["name"]: t["binding"] for t in reflection.get("separate_images", [])}
    samplers = {s["name"]: s["binding"] for s in reflection.get("separate_samplers", [])}

    def placed(match):
        kind, pair = match[1], match[2]
        texture = max((t for t in textures if pair.startswith(t)), key=len)
        unit = textures[texture] * SAMPLERS + samplers.get(pair[len(texture):], 0)
        return f"layout(binding = {unit}) uniform {kind} SPIRV_Cross_Combined{pair};"

    pattern = r"(?:layout\([^)]*\) )?uniform (\w*sampler\w*) SPIRV_Cross_Combined(\w+);"
    return re.sub(pattern, placed, glsl)


def compile_entry(file, entry, source_root, folder):
    binary = str(folder / f"{entry}.spv")
    run("glslangValidator", "-D", "-V", "--quiet", "-S", STAGES[entry[-2:]], f"-I{source_root}",
        "-e", entry, "-o", binary, str(file))
    run("spirv-val", "--target-env", "vulkan1.1", binary)
    reflection = json.loads(run("spirv-cross", binary, "--reflect"))
    glsl = run("spirv-cross", binary, "--version", "450", "--no-es",
               "--no-support-nonzero-baseinstance")
    return place_samplers(glsl, reflection), reflection


def record_layouts(reflection):
    """The structs in buffers: name -> (size or None, [(member, offset)])."""
    types = reflection.get("types", {})
    layouts = {}
    for buffer in reflection.get("ssbos", []) + reflection.get("ubos", []):
        for member in types[buffer["type"]]["members"]:
            if member["type"] not in types:
                continue
            record = types[member["type"]]
            members = [(m["name"], m["offset"]) for m in record["members"]]
            layouts[record["name"]] = (member.get("array_stride"), members)
    return layouts


def main():
    source_root, namespace, header, output = sys.argv[1:5]
    shaders, layouts = {}, {}
    with tempfile.TemporaryDirectory() as folder:
        for file in map(pathlib.Path, sys.argv[5:]):
            for entry in re.findall(r"^\w+ (\w+_(?:vs|ps))\(", file.read_text(), re.MULTILINE):
                glsl, reflection = compile_entry(file, entry, source_root, pathlib.Path(folder))
                shaders[entry] = glsl
                layouts |= record_layouts(reflection)

    lines = ["#pragma once", "#include <cstddef>", "#include <string_view>", f'#include "{header}"',
             f"namespace {namespace}::shaders {{"]
    for entry, glsl in sorted(shaders.items()):
        lines.append(f'inline constexpr std::string_view {entry} = R"GLSL({glsl})GLSL";')
    lines.append(f"}}  // namespace {namespace}::shaders")
    for name, (size, members) in sorted(layouts.items()):
        if size:
            lines.append(f"static_assert(sizeof({namespace}::{name}) == {size});")
        lines += [f"static_assert(offsetof({namespace}::{name}, {m}) == {o});" for m, o in members]
    pathlib.Path(output).write_text("\n".join(lines) + "\n")


main()
