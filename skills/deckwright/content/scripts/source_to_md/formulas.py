"""Writes formulas and powers in one line, as people type them: 10^6, v^2/r, √(L/g)."""
import re

# They stand around raised text until the document is whole, since an exponent often comes in pieces.
RAISED, END = "\ufdd0", "\ufdd1"


def mark_raised(text):
    return RAISED + text + END


def bracket(text):
    """In brackets, unless it is one number or sign, or in brackets already."""
    return text if re.fullmatch(r"[-−–]?(?:[\d.]+|.|\([^()]*\))", text) else f"({text})"


def bracket_sum(text):
    """In brackets when it is a sum or the like: a product needs none before the sign that follows."""
    return bracket(text) if re.search(r"[-+−±=×·*/,\s]", re.sub(r"\([^()]*\)", "", text)) else text


def raise_text(text):
    """Primes, degrees and accents are no exponents."""
    return text if re.fullmatch("[′″'*°∘^~˜¯‾→˙¨]*", text) else "^" + bracket(text)


def lower(text):
    return text and "_" + bracket(text)


def write_raised(text):
    """Writes marked text out. Numbers, letters and what is reckoned from them are powers; "[1]", "th" and "2+" are not."""

    def written(found):
        power = found[1].rstrip()  # a blank behind it is often raised, too
        is_power = re.fullmatch(r"(?i)[-+−–]?[\da-zα-ω.]+(?:[-+−–×·*/][\da-zα-ω.]+)*", power)
        if not is_power or re.fullmatch("[A-Za-z]{2,}", power):
            return found[1]
        return raise_text(power) + found[1][len(power) :]

    text = re.sub(rf"(?<=[\w)\]]){RAISED}([^{RAISED}{END}]*){END}", written, text.replace(END + RAISED, ""))
    return re.sub(f"[{RAISED}{END}]", "", text)


def join(parts):
    """Parts in a row. A blank ends a fraction or an exponent, or the next part would belong to it."""
    parts = list(filter(None, parts))
    row = parts[:1]
    for before, part in zip(parts, parts[1:]):
        would_belong = re.search(r"[/^_][^-+−±=×·*/^_\s]+$", before) and re.match(r"[^\W_]|[(√]", part)
        row.append(" " + part if would_belong else part)
    return "".join(row)


def fraction(parts, signs):
    above, below = parts
    return "; ".join(parts) if signs.get("type") == "noBar" else f"{bracket_sum(above)}/{bracket(below)}"


def raised(parts, _signs):
    text, above = parts
    return bracket_sum(text) + raise_text(above)


def lowered(parts, _signs):
    text, below = parts
    return text + lower(below)


def both(parts, _signs):
    text, below, above = parts
    return text + lower(below) + raise_text(above)


def root(text, degree=""):
    return f"{bracket(text)}^(1/{bracket(degree)})" if degree else "√" + bracket(text)


def operator(parts, signs):
    *bounds, text = parts
    return both([signs.get("chr", "∫"), *bounds], signs) + " " + text


def delimited(parts, signs):
    return signs.get("begChr", "(") + signs.get("sepChr", "|").join(parts) + signs.get("endChr", ")")


# The elements of Word's formulas and, behind them, those of web pages. Any other is its parts in a row.
WRITERS = {
    "f": fraction,
    "sSup": raised,
    "sSub": lowered,
    "sSubSup": both,
    "limLow": lowered,
    "limUpp": raised,
    "rad": lambda parts, _signs: root(parts[1], parts[0]),
    "nary": operator,
    "func": lambda parts, _signs: " ".join(parts),
    "acc": lambda parts, signs: parts[0] + signs.get("chr", "\u0302"),
    "bar": lambda parts, _signs: parts[0] + "\u0305",
    "d": delimited,
    **dict.fromkeys(("mr", "mtr"), lambda parts, _signs: ", ".join(parts)),
    **dict.fromkeys(("m", "eqArr", "mtable"), lambda parts, _signs: "; ".join(parts)),
    "br": lambda _parts, _signs: "\n",
    "mfrac": fraction,
    "msup": raised,
    "msub": lowered,
    "msubsup": both,
    "mover": raised,
    "munder": lowered,
    "munderover": both,
    "msqrt": lambda parts, _signs: root(join(parts)),
    "mroot": lambda parts, _signs: root(*parts),
    **dict.fromkeys(("annotation", "annotation-xml"), lambda _parts, _signs: ""),
}


def formula(element):
    """The line for an element of a formula whose names have lost their namespaces."""
    parts, signs = [element.text] if (element.text or "").strip() else [], {}
    for child in element:
        if child.tag.endswith("Pr"):
            signs.update((sign.tag, sign.get("val", "")) for sign in child)
            continue
        parts.append(formula(child))
        if (child.tail or "").strip():
            parts.append(child.tail)
    try:
        return WRITERS[element.tag](parts, signs)
    except (KeyError, ValueError, IndexError, TypeError):  # an element without a form, or with too few parts
        return join(parts)
