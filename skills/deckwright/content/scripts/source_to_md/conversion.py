"""What the converters share: the command line, the way they fail, and the Markdown that they write."""
import argparse
import re
import sys
from pathlib import Path

from formulas import write_raised


class Refusal(Exception):
    """Why a file gives no text, and the way out, in one sentence."""


class Pictures:
    """Holds a document's pictures back until it is certain that the document has text."""

    def __init__(self, folder):
        self.folder = folder
        self.names = {}

    def link(self, data, suffix, description=""):
        # The name is ours: one taken from the document could lead out of the folder.
        suffix = suffix.lower() if re.fullmatch(r"\.\w{1,5}", suffix, re.ASCII) else ".bin"
        name = self.names.setdefault(data, f"image_{len(self.names) + 1}{suffix}")
        label = one_line(re.sub(r"[\[\]]", " ", description))
        return f"![{label}](<{self.folder.name}/{name}>)"

    def save(self):
        for data, name in self.names.items():
            self.folder.mkdir(exist_ok=True)
            (self.folder / name).write_bytes(data)


def one_line(text):
    return re.sub(r"\s+", " ", text).strip()


def table(rows):
    """A Markdown table whose head is the first row; nothing when all cells are empty."""
    rows = [[one_line(cell).replace("|", "\\|") for cell in row] for row in rows]
    if not any(map(any, rows)):
        return ""
    width = max(map(len, rows))
    rows.insert(1, ["---"] * width)
    return "\n".join("| " + " | ".join(row + [""] * (width - len(row))) + " |" for row in rows)


def join_blocks(blocks):
    return "\n\n".join(block for block in blocks if block.strip())


def has_text(markdown):
    """Pictures and the marks of pages are no text."""
    return bool(re.search(r"\w", re.sub(r"!\[[^\]]*\]\(<[^>]*>\)|<!-- (page|slide) \d+ -->", "", markdown)))


def read(convert, source, pictures):
    if not source.is_file():
        raise Refusal("there is no such file; check the path")
    try:
        markdown = write_raised(convert(source, pictures))
    except Refusal:
        raise
    except Exception as error:  # a damaged file can fail in any way
        reason = one_line(str(error)) or type(error).__name__
        raise Refusal(f"it is damaged or locked ({reason}); save it again without a password") from error
    if not has_text(markdown):
        raise Refusal("it holds no text, as with a scan; use a copy with recognised text, or paste the text")
    return markdown


def run(convert):
    """Runs `convert(source, pictures)`, which answers Markdown, as a program."""
    for stream in (sys.stdout, sys.stderr):
        stream.reconfigure(encoding="utf-8", errors="replace")  # Windows would take its code page
    parser = argparse.ArgumentParser()
    parser.add_argument("file", type=Path)
    parser.add_argument("-o", "--output", type=Path, help="default: <stem>.md in the working folder")
    arguments = parser.parse_args()
    source = arguments.file
    target = arguments.output or Path(source.stem + ".md")
    pictures = Pictures(target.with_name(target.stem + "_files"))
    try:
        markdown = read(convert, source, pictures)
        target.parent.mkdir(parents=True, exist_ok=True)
        pictures.save()
        target.write_bytes((markdown.rstrip("\n") + "\n").encode("utf-8", "replace"))
    except Refusal as refusal:
        sys.exit(f"[ERROR] Cannot convert {source.name}: {refusal}.")
    except OSError as error:
        sys.exit(f"[ERROR] Cannot write {target}: {error.strerror}; name another place with -o.")
    print(f"[OK] Saved: {target.resolve()} ({len(markdown)} characters, {len(pictures.names)} picture(s))")
