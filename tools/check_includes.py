#!/usr/bin/env python3
"""Checks that includes point down: a platform folder includes only those below it, and no files form a circle."""
import graphlib
import pathlib
import re
import sys

ROOT = pathlib.Path(__file__).resolve().parent.parent

# From the ground up. json and xml stand side by side and do not know each other.
LEVELS = {"com": 0, "base": 1, "json": 2, "xml": 2, "geometry": 3, "sql": 4, "geodatabase": 5, "map": 6, "host": 7}
SERVICE_LEVEL = max(LEVELS.values()) + 1


def read_includes():
    return {
        str(file.relative_to(ROOT / top)): re.findall(r'^#include "(.+)"', file.read_text(), re.MULTILINE)
        for top in ("platform", "src")
        for file in (ROOT / top).rglob("*")
        if file.suffix in (".h", ".cpp")
    }


def points_up(file, included):
    own, other = file.split("/")[0], included.split("/")[0]
    return own in LEVELS and own != other and LEVELS.get(other, SERVICE_LEVEL) >= LEVELS[own]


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
