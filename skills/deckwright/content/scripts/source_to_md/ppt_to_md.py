"""Writes a PowerPoint deck as Markdown: each slide's title, lists, tables, chart data, pictures and notes."""
import re
from zipfile import ZipFile

from archives import attribute, main_part, outermost
from conversion import Refusal, join_blocks, one_line, run, table
from formulas import formula, mark_raised

TITLES = ("title", "ctrTitle")
FURNITURE = ("sldNum", "dt", "ftr", "hdr", "sldImg")


def inline(element):
    if element.tag == "t":
        return element.text or ""
    if element.tag == "oMath":
        return formula(element)
    text = (" " if element.tag in ("br", "p") else "") + "".join(map(inline, element))
    return mark_raised(text) if re.match("[1-9]", attribute(element, "rPr", "baseline") or "") else text


def words(element):
    return one_line(inline(element))


def role(shape):
    """The kind of placeholder that a shape is; one without a type holds the slide's body."""
    placeholder = shape.find("nvSpPr/nvPr/ph")
    return None if placeholder is None else placeholder.get("type", "body")


def paragraph(element, is_body):
    indent = "   " * int(attribute(element, "pPr", "lvl") or 0)
    if element.find("pPr/buAutoNum") is not None:
        return f"{indent}1. {words(element)}"
    has_bullet = element.find("pPr/buChar") is not None or (is_body and element.find("pPr/buNone") is None)
    return f"{indent}- {words(element)}" if has_bullet else words(element)


def text_shape(shape):
    kind = role(shape)
    if kind in TITLES:
        return words(shape) and "## " + words(shape)
    if kind in FURNITURE:
        return ""
    return "\n".join(paragraph(each, kind in ("body", "obj")) for each in shape.iter("p") if words(each))


def chart_table(chart):
    def points(series, *tags):
        found = (point for data in outermost(series, *tags) for point in data.iter("pt"))
        return {int(point.get("idx")): point.findtext("v", "") for point in found}

    all_series = list(chart.root.iter("ser"))
    names = [series.findtext("tx//v", "") for series in all_series]
    columns = [points(series, "cat", "xVal") for series in all_series[:1]]
    columns += [points(series, "val", "yVal") for series in all_series]
    rows = [[column.get(index, "") for column in columns] for index in sorted(set().union(*columns))]
    return table([[""] + names] + rows)


def frame(slide, shape):
    """A table, a chart or a diagram."""
    chart = slide.by_id(attribute(shape, ".//chart", "r:id"))
    if chart:
        return chart_table(chart)
    diagram = slide.by_id(attribute(shape, ".//relIds", "dm"))
    if diagram:
        return "\n".join("- " + words(each) for each in diagram.root.iter("p") if words(each))
    return table([[words(cell) for cell in row.iter("tc")] for row in shape.iter("tr")])


def drawn_line(text):
    """A line of a drawing, whose raised characters lie above the line by the steps that lead to them."""
    line, height = text.text or "", 0
    for piece in text:
        if piece.get("x"):  # a line of its own
            line, height = line + " ", 0
        else:
            height -= float(re.match(r"-?[\d.]+|", piece.get("dy", ""))[0] or 0)
        words = "".join(piece.itertext())
        line += (mark_raised(words) if height > 0 else words) + (piece.tail or "")
    return one_line(line)


def picture(slide, shape, pictures):
    """The words of a drawing, which fills the slide in some decks, such as ours, and any other picture."""
    shown, drawing = attribute(shape, ".//blip", "embed"), attribute(shape, ".//svgBlip", "embed")
    page = slide.by_id(drawing)
    words = "\n".join(filter(None, map(drawn_line, page.root.iter("text")))) if page else ""
    yield words
    if not words or shown != drawing:
        yield slide.picture(shown, pictures, attribute(shape, ".//cNvPr", "descr"))


def slide_blocks(slide, pictures):
    shapes = outermost(slide.root, "sp", "pic", "graphicFrame")
    for shape in sorted(shapes, key=lambda shape: role(shape) not in TITLES):
        if shape.tag == "sp":
            yield text_shape(shape)
        elif shape.tag == "pic":
            yield from picture(slide, shape, pictures)
        else:
            yield frame(slide, shape)
    notes = slide.by_kind("notesSlide")
    for shape in notes.root.iter("sp") if notes else []:
        if role(shape) not in FURNITURE and words(shape):
            yield "> Notes: " + words(shape)


def convert(source, pictures):
    if source.suffix.lower() in (".ppt", ".pps", ".pot"):
        raise Refusal("this old format is not supported; save it as PPTX")
    blocks = []
    with ZipFile(source) as archive:
        deck = main_part(archive)
        for number, entry in enumerate(deck.root.findall("sldIdLst/sldId"), 1):
            blocks += [f"<!-- slide {number} -->", *slide_blocks(deck.by_id(entry.get("r:id")), pictures)]
    return join_blocks(blocks)


if __name__ == "__main__":
    run(convert)
