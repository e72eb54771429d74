#!/usr/bin/env python3
"""Makes C++ constants of data/names.tsv and data/messages.tsv: make_constants.py DATA_FOLDER OUTPUT_FOLDER.

A row of names.tsv is name, text, where it is used, and whether clients rely on it. By its name it becomes:
  c_layers                     the text constant kelvo::c_layers, for a word that several places use
  Owner::Name                  the number kelvo::Owner::Name
  Owner::Name=3, Owner 3       a row of the code table `owners`
  HRESULT 0x..., HResultName   a row of base/error_rows.inc
"""
import json
import pathlib
import re
import sys
from collections import defaultdict

HEADING = "// Made by tools/make_constants.py from the tables in data/.\n"


def read_rows(path):
    return [line.split("\t") for line in path.read_text(encoding="utf-8").splitlines() if line]


def literal(text):
    return json.dumps(text, ensure_ascii=False)


def table_name(owner):
    name = owner.removeprefix("kelvo")
    name = re.sub(r"^[A-Z]+(?=[A-Z][a-z]|$)|^[A-Z]", lambda capitals: capitals[0].lower(), name)
    if name.endswith(("us", "ss")):
        return name + "es"
    return name if name.endswith("s") else re.sub("y$", "ie", name) + "s"


def vocabulary(rows):
    lines = ["#pragma once", '#include "json/code_table.h"', "namespace kelvo {"]
    numbers, tables = defaultdict(list), defaultdict(list)
    for name, text, *_ in rows:
        if name.startswith("c_"):
            lines += [f"inline constexpr char {name}[] = {literal(text)};"]
        elif row := re.fullmatch(r"(\w+)(?: |::\w+=)(-?\d+)", name):
            tables[row[1]].append((row[2], re.sub(r"^0x[0-9A-F]{8} ", "", text)))
        elif "::" in name:
            owner, member = name.split("::")
            numbers[owner].append(f"inline constexpr int32_t {member} = {text};")
    for owner, entries in tables.items():
        lines += [f"inline constexpr CodeText {table_name(owner)}[] = {{"]
        lines += [f"    {{{code}, {literal(text)}}}," for code, text in entries] + ["};"]
    for owner, members in numbers.items():
        lines += [f"namespace {owner} {{", *members, "}"]
    return lines + ["}  // namespace kelvo"]


def error_rows(rows, result_header):
    declared = re.findall(r"(\w+) = ResultOf\((0x\w+)\)", result_header.read_text())
    names = {code: name for name, code in declared}
    names.update({name.split()[1]: text for name, text, *_ in rows if name.startswith("HResultName 0x")})
    texts = {name.split()[1]: text for name, text, *_ in rows if name.startswith("HRESULT 0x")}
    return [
        f"{{HRESULT({code}), {literal(names.get(code, ''))}, {literal(texts.get(code, ''))}}},"
        for code in sorted(names.keys() | texts.keys())
    ]


def write(path, lines):
    path.parent.mkdir(parents=True, exist_ok=True)
    path.write_text(HEADING + "\n".join(lines) + "\n", encoding="utf-8")


def main(data, output):
    names = read_rows(data / "names.tsv")
    write(output / "json/vocabulary.h", vocabulary(names))
    write(output / "base/error_rows.inc", error_rows(names, data.parent / "platform/com/hresult.h"))
    messages = read_rows(data / "messages.tsv")
    write(output / "module/message_rows.inc", [f"{{{number}, {literal(text)}}}," for number, text, *_ in messages])


if __name__ == "__main__":
    main(*map(pathlib.Path, sys.argv[1:]))
