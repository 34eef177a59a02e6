"""Writes the text of a PDF as Markdown. Needs PyMuPDF, which the user installs."""
import contextlib
import sys

from conversion import Refusal, join_blocks, run

TEXT_BLOCK = 0


def load_library():
    for name in ("pymupdf", "fitz"):  # older versions have only the second name
        with contextlib.suppress(ImportError):
            return __import__(name)
    python = "python" if sys.platform == "win32" else "python3"
    raise Refusal(f'PyMuPDF is not installed; read the PDF with file_ops, or run "{python} -m pip install PyMuPDF"')


def convert(source, _pictures):
    library = load_library()
    library.TOOLS.mupdf_display_errors(False)
    blocks = []
    with library.open(stream=source.read_bytes(), filetype="pdf") as document:
        if document.needs_pass:
            raise Refusal("it needs a password; save a copy without one")
        for number, page in enumerate(document, 1):
            blocks.append(f"<!-- page {number} -->")
            blocks += [text.strip() for *_, text, _, kind in page.get_text("blocks") if kind == TEXT_BLOCK]
    return join_blocks(blocks)


if __name__ == "__main__":
    run(convert)
