/** What a page's file name offers for recognising the headings that mean it. */
interface PageKeys {
  stem: string;
  normalized: string;
  number: number | undefined;
}

/** Lower-cases and joins by "_" what is left of a text when only ASCII letters, digits and Chinese characters count. */
function normalizeTitle(text: string): string {
  return text
    .replace(/[^A-Za-z\d\u4e00-\u9fff]+/g, '_')
    .replace(/^_|_$/g, '')
    .toLowerCase();
}

/** The page number that a title begins with, as in "03 Market", "Slide 3", "p_3" and "第 3 页". */
function extractLeadingNumber(text: string): number | undefined {
  const title = text.trim();
  const digits =
    /^(\d{1,3})/.exec(title) ??
    /^(?:slide|page|p)\s*[-_:]?\s*(\d{1,3})/i.exec(title) ??
    /^第\s*(\d{1,3})\s*[页张]/.exec(title);
  return digits ? Number(digits[1]) : undefined;
}

/** Makes the function that finds the one page that a heading's title designates. */
export function createTitleMatcher(stems: string[]): (title: string) => string | undefined {
  const pages = stems.map(
    (stem): PageKeys => ({ stem, normalized: normalizeTitle(stem), number: extractLeadingNumber(stem) }),
  );
  const onlyPage = (isMeant: (page: PageKeys) => boolean) => {
    const meant = pages.filter(isMeant);
    return meant.length === 1 ? meant[0]?.stem : undefined;
  };
  return (title) => {
    const normalized = normalizeTitle(title);
    const number = extractLeadingNumber(title);
    return (
      onlyPage((page) => page.stem === title.trim()) ??
      onlyPage((page) => normalized !== '' && page.normalized === normalized) ??
      onlyPage((page) => number !== undefined && page.number === number) ??
      onlyPage((page) => normalized !== '' && page.normalized.includes(normalized))
    );
  };
}
