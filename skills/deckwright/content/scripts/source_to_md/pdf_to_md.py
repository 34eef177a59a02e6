"""Writes the text of a PDF as Markdown. Needs PyMuPDF, which the user installs."""
import contextlib
import sys
import unicodedata

from conversion import Refusal, join_blocks, run

TEXT_BLOCK = 0

# What the radicals from U+2E81 on stand for, by Unicode's table EquivalentUnifiedIdeograph. One code is not assigned.
RADICALS = (
    "厂乛乚乙亻冂𠘨刀刂卜㔾小小兀尣尢𡯂巳幺彑彐忄心扌攵.旡日月歺母民氵氺灬爫爫丬牛犭王𤴔目示礻𥫗糹纟罓罒㓁冗𦉫羊𦍌𦍋耂肀聿肉"
    "𦥑艹艹艹虎衤覀西见角𧢲讠贝𧾷车辶辶辶邑钅長镸长门𨸏阝雨青韦页风飞食𩙿飠饣𩠐马骨鬼鱼鸟卤麦黄黾斉齐歯齿竜龙龜亀龟"
)
# Some fonts make a PDF name a character by the radical that looks like it, and a search would not find it.
LOOK_ALIKES = {
    **dict(enumerate(RADICALS, 0x2E81)),
    **{code: unicodedata.normalize("NFKC", chr(code)) for code in range(0x2F00, 0x2FD6)},
}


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
            blocks += [text.strip().translate(LOOK_ALIKES) for *_, text, _, kind in page.get_text("blocks") if kind == TEXT_BLOCK]
    return join_blocks(blocks)


if __name__ == "__main__":
    run(convert)
