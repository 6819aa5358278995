#!/usr/bin/env python3
"""interfaces_test.py PROJECT [--write]: holds examples/interfaces.py against the headers, or writes it anew."""
import re
import sys
import textwrap
from pathlib import Path

HEAD = '''"""The interfaces of include/nolvaret for clients that call through the table of functions: id and methods.

A method's place in the table is its place here: place("FilePlayStart") == ("4F366170-...", 5).
Written by tests/client/interfaces_test.py, which also compares it with the headers.
"""

INTERFACES = {
'''
TAIL = '''}


def place(method, interface=None):
    """The id of the interface that has the method, and the method's place. Name the interface where several have it."""
    for name, (interface_id, methods) in INTERFACES.items():
        if interface in (None, name) and method in methods.split():
            return interface_id, methods.split().index(method)
    raise KeyError(method)
'''


def read_headers(folder):
    text = "\n".join(re.sub(r"//.*|^#.*", "", path.read_text(), flags=re.M) for path in sorted(folder.glob("*.h")))
    ids = dict(re.findall(r'^\s*Z_INTERFACE\((\w+),\s*"([0-9A-F-]+)"\)', text, re.M))
    bases, own = {}, {}
    for name, base, body in re.findall(r"^struct (\w+)(?: : (\w+))? \{(.*?)\}\s*;", text, re.M | re.S):
        methods = re.findall(r"\bvirtual \w+ (\w+)\(|\bZ_RESERVED\((\d+)\)", body)
        bases[name], own[name] = base, [method or f"Reserved{slot}" for method, slot in methods]

    def methods_of(name):
        return methods_of(bases[name]) + own[name] if name else []

    return {name: (interface_id, methods_of(name)) for name, interface_id in sorted(ids.items()) if name in own}


def main(project, *options):
    interfaces = read_headers(Path(project, "include/nolvaret"))
    assert interfaces["IUnknown"][1] == ["QueryInterface", "AddRef", "Release"]
    page = HEAD
    for name, (interface_id, methods) in interfaces.items():
        lines = textwrap.wrap(" ".join(methods), 110)
        page += f'    "{name}": ("{interface_id}", """\n' + "".join(f"        {line}\n" for line in lines) + '    """),\n'
    path = Path(project, "examples/interfaces.py")
    if "--write" in options:
        path.write_text(page + TAIL)
    elif path.read_text() != page + TAIL:
        sys.exit(f"{path} isn't what the headers say. Write it with {sys.argv[0]} {project} --write")


if __name__ == "__main__":
    main(*sys.argv[1:])
