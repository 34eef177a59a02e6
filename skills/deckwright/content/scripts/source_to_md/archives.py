"""Reads the XML in office documents, which are ZIP archives. Namespaces differ between writers, so they are dropped."""
import posixpath
from urllib.parse import unquote
from xml.etree import ElementTree

# What stands in these is a second copy of something else, or was taken out of the text.
NOT_SHOWN = {"Fallback", "del", "moveFrom", "pPrChange", "tracked-changes"}


def local_name(name):
    namespace, _, local = name.rpartition("}")
    return "r:" + local if namespace.endswith("/relationships") and local == "id" else local


def read_xml(archive, name):
    return parse_xml(archive.read(name))


def parse_xml(text):
    root = ElementTree.fromstring(text)
    for element in root.iter():
        element.tag = local_name(element.tag)
        element.attrib = {local_name(key): value for key, value in element.attrib.items()}
        element[:] = [child for child in element if local_name(child.tag) not in NOT_SHOWN]
    return root


def attribute(element, path, name="val"):
    found = element.find(path)
    return None if found is None else found.get(name)


def outermost(element, *tags):
    """The descendants of these kinds in their order, without those inside one another."""
    for child in element:
        if child.tag in tags:
            yield child
        else:
            yield from outermost(child, *tags)


def resolve(part, target):
    return posixpath.normpath(posixpath.join(posixpath.dirname(part), unquote(target))).lstrip("/")


class Part:
    """One XML file of a Word or PowerPoint document, with the files that it refers to."""

    def __init__(self, archive, name):
        self.archive = archive
        self.root = read_xml(archive, name) if name else None
        folder, file = posixpath.split(name)
        listing = posixpath.join(folder, "_rels", file + ".rels")
        present = set(archive.namelist())
        self.targets, self.kinds = {}, {}
        for relation in read_xml(archive, listing) if listing in present else []:
            target = resolve(name, relation.get("Target", ""))
            if target in present:
                self.targets[relation.get("Id")] = target
                self.kinds[posixpath.basename(relation.get("Type", ""))] = target

    def by_id(self, key):
        return Part(self.archive, self.targets[key]) if key in self.targets else None

    def by_kind(self, kind):
        return Part(self.archive, self.kinds[kind]) if kind in self.kinds else None

    def picture(self, key, pictures, description=None):
        if key not in self.targets:
            return ""
        name = self.targets[key]
        return pictures.link(self.archive.read(name), posixpath.splitext(name)[1], description or "")


def main_part(archive):
    part = Part(archive, "").by_kind("officeDocument")
    if part is None:
        raise ValueError("no main part")
    return part
