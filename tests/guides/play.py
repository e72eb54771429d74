#!/usr/bin/env python3
"""play.py PROGRAM GUIDE: runs the examples of a guide against the real program and compares what they print.

The guide plays in a fresh copy of samples/, in one shell. `./run` there is the program; $S is the sample town.

    ```console                 each "$ " line is run, and what stands below it is what it must print
    ```sh                      only its assignments (NAME=value) are run
    <!-- serve: FILE... -->    starts the server anew with these arguments; before the first, town.map.json is served
    <!-- file: NAME -->        the next block, of any language, is written to that file
    <!-- hidden: COMMAND -->   is run and must succeed

GUIDs, moments and random names may differ from the guide's, and "…" stands for any text. A command that begins with
`sleep` waits for a job: it is repeated until it prints what the guide says.
"""
import os
import pathlib
import re
import shutil
import subprocess
import sys
import tempfile
import time

ROOT = pathlib.Path(__file__).resolve().parents[2]
ADDRESS = "127.0.0.1:8080"
STEP = re.compile(r"^<!-- (serve|file|hidden): (.*?) -->$|^```(\w*)\n(.*?)^```$", re.MULTILINE | re.DOTALL)
CHANGING = re.compile(r"[0-9A-F]{8}(-[0-9A-F]{4}){3}-[0-9A-F]{12}|(?<![0-9A-F])([0-9A-F]{32}|\d{13})(?![0-9A-F])", re.I)
DONE = "-- done with status "
JOB_SECONDS = 120


def is_whole(command):
    checked = subprocess.run(["bash", "-n"], input=command, text=True, capture_output=True)
    return not command.rstrip().endswith("\\") and checked.returncode == 0 and not checked.stderr


def examples_of(block):
    """Pairs of a command, which may go over several lines, and its output."""
    lines = block.splitlines()
    while lines:
        command, output = lines.pop(0).removeprefix("$ "), []
        while not is_whole(command):
            command += "\n" + lines.pop(0)
        while lines and not lines[0].startswith("$ "):
            output.append(lines.pop(0))
        yield command, "\n".join(output)


def fits(printed, expected):
    pattern = ".*".join(re.escape(piece) for piece in CHANGING.sub("#", expected.strip()).split("…"))
    return re.fullmatch(pattern, CHANGING.sub("#", printed.strip()), re.DOTALL)


class Stage:
    """A folder, a shell in it, and the server."""

    def __init__(self, program, folder):
        self.program, self.folder, self.server, self.address = program, folder, None, ADDRESS
        shutil.copytree(ROOT / "samples", folder, dirs_exist_ok=True)
        for name, target in {"run": program, "samples": folder, "tools": ROOT / "tools"}.items():
            (folder / name).symlink_to(target)
        self.shell = subprocess.Popen(["bash"], cwd=folder, stdin=subprocess.PIPE, stdout=subprocess.PIPE,
                                      stderr=subprocess.STDOUT, text=True, env=os.environ | {"LC_ALL": "C.UTF-8"})

    def serve(self, arguments):
        port = self.address.split(":")[1] if self.server else "0"
        self.stop()
        log = self.folder / "server.log"
        with log.open("w") as output:
            self.server = subprocess.Popen([self.program, "--port", port, "--state", "state", *arguments.split()],
                                           cwd=self.folder, stdout=output, stderr=output)
        while not (listening := re.search(r"http://(127\.0\.0\.1:\d+)/", log.read_text())):
            if self.server.poll() is not None:
                sys.exit("The server did not start:\n" + log.read_text())
            time.sleep(0.05)
        self.address = listening[1]

    def stop(self):
        if self.server:
            self.server.terminate()
            self.server.wait()

    def run(self, command):
        command = command.replace(ADDRESS, self.address)
        self.shell.stdin.write(f"{{ {command}\n}} </dev/null; printf '\\n{DONE}%d\\n' $?\n")
        self.shell.stdin.flush()
        printed = ""
        for line in self.shell.stdout:
            if line.startswith(DONE):
                return printed.replace(self.address, ADDRESS), int(line.removeprefix(DONE))
            printed += line
        sys.exit(f"The shell has ended at: {command}\n{printed}")

    def check(self, command, expected):
        deadline = time.monotonic() + (JOB_SECONDS if command.startswith("sleep") else 0)
        while not fits(printed := self.run(command)[0], expected):
            if time.monotonic() > deadline:
                print(f"$ {command}\n-- the guide says:\n{expected}\n-- it printed:\n{printed}")
                return False
        return True


def play(stage, guide):
    stage.serve("town.map.json")
    stage.run(f"S=http://{ADDRESS}/rest/services/town/Orvane")
    results, file = [], None
    for directive, argument, language, block in STEP.findall(guide):
        if directive == "serve":
            stage.serve(argument)
        elif directive == "file":
            file = stage.folder / argument
        elif directive == "hidden":
            printed, status = stage.run(argument)
            if status:
                sys.exit(f"$ {argument}\n{printed}")
            results.append(True)
        elif file:
            file.write_text(block)
            file = None
        elif language == "sh":
            for assignment in re.findall(r"^\w+=.*", block, re.MULTILINE):
                stage.run(assignment)
        elif language == "console":
            results += [stage.check(*example) for example in examples_of(block)]
    return results


def main(program, guide):
    with tempfile.TemporaryDirectory(ignore_cleanup_errors=True) as folder:
        stage = Stage(pathlib.Path(program).resolve(), pathlib.Path(folder))
        try:
            results = play(stage, pathlib.Path(guide).read_text())
        finally:
            stage.stop()
    print(f"{sum(results)} of {len(results)} steps do what the guide says.")
    return not all(results)


if __name__ == "__main__":
    sys.exit(main(*sys.argv[1:]))
