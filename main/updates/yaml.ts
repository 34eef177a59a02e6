// As much of YAML as release descriptions are written in: keys, lists and texts. Every value is read as a text.

type YamlValue = string | YamlValue[] | { [key: string]: YamlValue };

export function parseYaml(source: string): YamlValue {
  const lines = source.split(/\r?\n/).filter((line) => !line.startsWith('---'));
  let at = 0;

  /** Within a long text a line that begins with "#" is no comment. */
  function depthOfNext(skipped = /^\s*(#|$)/): number {
    while (at < lines.length && skipped.test(lines[at] as string)) at++;
    return (lines[at] ?? '').search(/\S/);
  }
  const isItem = () => /^\s*-(\s|$)/.test(lines[at] ?? '');

  /** What stands below a key or behind a dash. */
  function readNode(keyDepth: number): YamlValue {
    const depth = depthOfNext();
    if (isItem() && depth >= keyDepth) return readList(depth);
    if (depth <= keyDepth) return '';
    return /^\s*[\w-]+:(\s|$)/.test(lines[at] as string) ? readRecord(depth) : readText(lines[at++] as string, depth);
  }

  function readList(depth: number): YamlValue[] {
    const items: YamlValue[] = [];
    while (depthOfNext() === depth && isItem()) {
      lines[at] = (lines[at] as string).replace('-', ' '); // the item goes on as a block of its own
      items.push(readNode(depth));
    }
    return items;
  }

  function readRecord(depth: number): { [key: string]: YamlValue } {
    const record: { [key: string]: YamlValue } = {};
    while (depthOfNext() === depth && !isItem()) {
      const [, key, rest] = /^\s*([\w-]+):(.*)$/.exec(lines[at++] as string) ?? [];
      if (key === undefined || rest === undefined) throw new Error(`Unreadable line: ${lines[at - 1]}`);
      record[key] = rest.trim() ? readText(rest, depth) : readNode(depth);
    }
    return record;
  }

  function readText(written: string, depth: number): string {
    const text = written.trim();
    if (/^[|>]/.test(text)) return readLongText(text.startsWith('>'), depth);
    if (text.startsWith('"')) return JSON.parse(text) as string;
    if (text.startsWith("'")) return text.slice(1, -1).replaceAll("''", "'");
    return text.replace(/\s+#.*$/, '');
  }

  function readLongText(isFolded: boolean, depth: number): string {
    const margin = depthOfNext(/^\s*$/);
    const start = at;
    while (at < lines.length && (lines[at]?.trim() === '' || (lines[at] as string).search(/\S/) > depth)) at++;
    const text = lines.slice(start, at).map((line) => line.slice(margin));
    return (isFolded ? text.join('\n').replace(/\n(\n*)/g, (_, more) => more || ' ') : text.join('\n')).trim();
  }

  return readNode(-1);
}
