#!/usr/bin/env python3
"""Checks that includes point down: a folder includes only those below it, and no files form a circle."""
import graphlib
import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).resolve().parent.parent

# From the ground up. First the platform, then src/. Folders joined by | do not know each other.
ORDER = """
    com base json|xml geometry sql geodatabase networks plan map host
    module request layer controllers service writers rest assets3d query edit templates converters sync routes
    sibling versionmanagement|validation|parcelfabric faces
"""
LEVELS = {folder: level for level, folders in enumerate(ORDER.split()) for folder in folders.split("|")}


def read_includes():
    return {
        str(file.relative_to(ROOT / top)): re.findall(r'^#include "(.+)"', file.read_text(), re.MULTILINE)
        for top in ("platform", "src")
        for file in (ROOT / top).rglob("*")
        if file.suffix in (".h", ".cpp")
    }


def points_up(file, included):
    own, other = file.split("/")[0], included.split("/")[0]
    return own != other and (own not in LEVELS or other not in LEVELS or LEVELS[other] >= LEVELS[own])


def main():
    includes = read_includes()
    faults = [f"{file} includes {name}" for file, names in includes.items() for name in names if points_up(file, name)]
    try:
        graphlib.TopologicalSorter(includes).prepare()
    except graphlib.CycleError as circle:
        faults.append("a circle: " + " -> ".join(circle.args[1]))
    print("\n".join(faults) or f"The includes of {len(includes)} files point down.")
    return bool(faults)


if __name__ == "__main__":
    sys.exit(main())
