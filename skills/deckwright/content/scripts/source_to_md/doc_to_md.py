"""Writes a document as Markdown: DOCX with its structure and pictures, the other kinds as their text in order."""
import codecs
import contextlib
import json
import re
from html import escape, unescape
from html.parser import HTMLParser
from xml.etree.ElementTree import ParseError
from zipfile import ZipFile

from archives import attribute, main_part, outermost, parse_xml, read_xml, resolve
from conversion import Refusal, join_blocks, one_line, run, table
from formulas import END, RAISED, formula, mark_raised


class WordDocument:
    MARKS = {"tab": " ", "br": "\n", "cr": "\n", "noBreakHyphen": "-"}

    def __init__(self, archive, pictures):
        self.part = main_part(archive)
        self.pictures = pictures
        styles, self.numbering = self.part.by_kind("styles"), self.part.by_kind("numbering")
        self.styles = {style.get("styleId"): style for style in styles.root.iter("style")} if styles else {}

    def lineage(self, paragraph):
        """The paragraph and its styles, the nearest first."""
        found = [paragraph]
        style = self.styles.get(attribute(paragraph, "pPr/pStyle"))
        while style is not None and style not in found:
            found.append(style)
            style = self.styles.get(attribute(style, "basedOn"))
        return found

    def is_numbered(self, list_id, level):
        if not self.numbering:
            return False
        kind = attribute(self.numbering.root, f"num[@numId='{list_id}']/abstractNumId")
        path = f"abstractNum[@abstractNumId='{kind}']/lvl[@ilvl='{level}']/numFmt"
        return attribute(self.numbering.root, path) not in (None, "bullet", "none")

    def prefix(self, paragraph):
        lineage = self.lineage(paragraph)

        def inherited(path):
            return next(filter(None, (attribute(each, path) for each in lineage)), "")

        # A style's id is translated ("1" in Chinese Word); its name is not.
        named = re.fullmatch(r"heading (\d)|title", inherited("name").lower())
        depth = int(named.group(1) or 1) if named else int(inherited("pPr/outlineLvl") or 9) + 1
        if depth <= 9:
            return "#" * min(depth, 6) + " "
        list_id, level = int(inherited("pPr/numPr/numId") or 0), int(inherited("pPr/numPr/ilvl") or 0)
        if not list_id:
            return ""
        return "   " * level + ("1. " if self.is_numbered(list_id, level) else "- ")

    def inline(self, element, description=None):
        if element.tag == "t":
            return element.text or ""
        if element.tag == "oMath":
            return formula(element)
        if element.tag == "txbxContent":
            return "\n" + self.blocks(element) + "\n"
        if element.tag in ("blip", "imagedata"):
            return self.part.picture(element.get("embed") or element.get("r:id"), self.pictures, description)
        description = attribute(element, "docPr", "descr") or description
        text = "".join(self.inline(child, description) for child in element if child.tag != "pPr")
        text = mark_raised(text) if attribute(element, "rPr/vertAlign") == "superscript" else text
        return self.MARKS.get(element.tag) or text

    def cells(self, row):
        yield from [""] * int(attribute(row, "trPr/gridBefore") or 0)
        for cell in outermost(row, "tc"):
            yield " ".join(map(self.inline, outermost(cell, "p")))
            yield from [""] * (int(attribute(cell, "tcPr/gridSpan") or 1) - 1)

    def block(self, element):
        if element.tag == "tbl":
            return table([list(self.cells(row)) for row in outermost(element, "tr")])
        text = self.inline(element).strip()
        return text and self.prefix(element) + text

    def blocks(self, element):
        return join_blocks(map(self.block, outermost(element, "p", "tbl")))


def from_docx(source, pictures):
    with ZipFile(source) as archive:
        document = WordDocument(archive, pictures)
        return document.blocks(document.part.root)


def odt_words(element):
    if element.tag == "annotation":
        return ""
    gap = " " if element.tag in ("s", "tab", "line-break", "p", "h") else ""
    text = gap + (element.text or "") + "".join(odt_words(child) + (child.tail or "") for child in element)
    return mark_raised(text) if element.tag == "raised" else text


def odt_block(element):
    if element.tag == "table":
        return table([[odt_words(cell) for cell in row] for row in outermost(element, "table-row")])
    text = one_line(odt_words(element))
    return "#" * int(element.get("outline-level", 1)) + " " + text if text and element.tag == "h" else text


def read_odt(archive):
    """The text, with its raised pieces named as such and its formulas, which are files of their own, in their places."""
    root = read_xml(archive, "content.xml")
    positions = {style.get("name"): attribute(style, "text-properties", "text-position") for style in root.iter("style")}
    for span in root.iter("span"):
        if re.match("super|[1-9]", positions.get(span.get("style-name")) or ""):
            span.tag = "raised"
    for drawing in root.iter("object"):
        part = resolve("", drawing.get("href", "") + "/content.xml")
        with contextlib.suppress(KeyError, ParseError):  # it is missing or broken
            content = read_xml(archive, part)
            drawing.text = formula(content) if content.tag == "math" else drawing.text
    return root


def from_odt(source, _pictures):
    with ZipFile(source) as archive:
        return join_blocks(map(odt_block, outermost(read_odt(archive).find("body"), "h", "p", "table")))


def decode(data, declared=""):
    """Text in Unicode, else in the encoding that it declares, else in that of Chinese Windows."""
    if data.startswith((codecs.BOM_UTF16_LE, codecs.BOM_UTF16_BE)):
        return data.decode("utf-16")
    for encoding in ("utf-8-sig", declared):
        with contextlib.suppress(UnicodeError, LookupError):
            return data.decode(encoding)
    return data.decode("gb18030", "replace")


class HtmlText(HTMLParser):
    HIDDEN = {"script", "style", "title", "template", "noscript"}
    BLOCKS = set("p div br li tr dt dd pre blockquote section article table ul ol figcaption h1 h2 h3 h4 h5 h6".split())

    def __init__(self, data):
        super().__init__()
        self.blocks = [["", ""]]
        self.hidden = 0
        declared = re.search(rb"(?:charset|encoding)=[\"']?([\w-]+)", data[:2048])
        text = decode(data, declared.group(1).decode() if declared else "")
        self.feed(re.sub(r"(?is)<math\b(?:(?!<math\b).)*?</math>", self.formula, text))
        self.close()

    @staticmethod
    def formula(found):
        """A formula's text in place of its markup, which is XML but for the names of some characters."""
        markup = re.sub(r"&(?!lt;|gt;|amp;)\w+;", lambda name: unescape(name[0]), found[0])
        with contextlib.suppress(ParseError):
            return escape(formula(parse_xml(markup)))
        return found[0]

    def handle_starttag(self, tag, _attributes):
        self.hidden += tag in self.HIDDEN
        if tag == "sup":
            self.handle_data(RAISED)
        if tag in self.BLOCKS:
            self.blocks.append(["#" * int(tag[1]) + " " if tag[1:].isdigit() else "- " if tag == "li" else "", ""])
        elif tag in ("td", "th") and self.blocks[-1][1].strip():
            self.handle_data(" | ")

    def handle_endtag(self, tag):
        if tag == "sup":
            self.handle_data(END)
        self.hidden = max(0, self.hidden - (tag in self.HIDDEN))
        if tag in self.BLOCKS:
            self.blocks.append(["", ""])

    def handle_data(self, data):
        if not self.hidden:
            self.blocks[-1][1] += data

    def markdown(self):
        return join_blocks(prefix + one_line(text) for prefix, text in self.blocks if text.strip())


def from_html(source, _pictures):
    return HtmlText(source.read_bytes()).markdown()


def from_epub(source, _pictures):
    with ZipFile(source) as archive:
        name = attribute(read_xml(archive, "META-INF/container.xml"), ".//rootfile", "full-path")
        book = read_xml(archive, name)
        files = {item.get("id"): resolve(name, item.get("href")) for item in book.iter("item")}
        chapters = (archive.read(files[entry.get("idref")]) for entry in book.iter("itemref"))
        return join_blocks(HtmlText(chapter).markdown() for chapter in chapters)


def output_text(output):
    return "".join(output.get("text") or output.get("data", {}).get("text/plain", ""))


def from_notebook(source, _pictures):
    blocks = []
    for cell in json.loads(decode(source.read_bytes()))["cells"]:
        text = "".join(cell.get("source", ""))
        outputs = map(output_text, cell.get("outputs", []))
        if cell.get("cell_type") == "code":
            blocks += [f"```\n{each.rstrip()}\n```" for each in [text, *outputs] if each.strip()]
        else:
            blocks.append(text)
    return join_blocks(blocks)


def as_it_is(source, _pictures):
    return decode(source.read_bytes()).replace("\r\n", "\n")


READERS = {
    ".docx": from_docx,
    ".odt": from_odt,
    ".epub": from_epub,
    ".ipynb": from_notebook,
    **dict.fromkeys((".html", ".htm"), from_html),
    **dict.fromkeys((".tex", ".latex", ".rst", ".org", ".typ"), as_it_is),
}


def convert(source, pictures):
    reader = READERS.get(source.suffix.lower())
    if not reader:
        raise Refusal("this format is not supported; save it as DOCX")
    return reader(source, pictures)


if __name__ == "__main__":
    run(convert)
