import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, parse } from 'node:path';

/** The pages' notes as Markdown, by the page's stem. Of two files for one page the later name wins. */
export function findNotes(notesFolder: string, stems: string[]): Map<string, string> {
  const notes = new Map<string, string>();
  if (!existsSync(notesFolder)) return notes;
  const files = readdirSync(notesFolder)
    .filter((name) => name.endsWith('.md'))
    .sort();
  for (const file of files) {
    const stem = pageOf(parse(file).name, stems);
    const text = stem === undefined ? '' : readNotes(join(notesFolder, file));
    if (stem !== undefined && text) notes.set(stem, text);
  }
  return notes;
}

/** A file belongs to the page of its name, or else to the page whose place a name like "slide_02" gives. */
function pageOf(fileStem: string, stems: string[]): string | undefined {
  if (stems.includes(fileStem)) return fileStem;
  const place = /slide_?(\d+)/.exec(fileStem)?.[1];
  return place === undefined ? undefined : stems[Number(place) - 1];
}

function readNotes(path: string): string {
  try {
    return readFileSync(path, 'utf8').trim();
  } catch {
    return ''; // notes that cannot be read never keep a presentation from being made
  }
}

const withoutStars = (text: string) => text.replace(/\*\*(.+?)\*\*/g, '$1');

/** Turns Markdown into the plain lines that PowerPoint shows under a slide. */
export function mdToPlainText(markdown: string): string {
  const lines = markdown.split('\n').flatMap((line) => {
    const text = line.trim();
    if (line.startsWith('#')) {
      const heading = withoutStars(line.replace(/^#+\s*/, '').trim()).replace(/__(.+?)__/g, '$1');
      return heading ? [heading, ''] : [];
    }
    return text.startsWith('- ') ? `* ${withoutStars(text.slice(2))}` : withoutStars(text);
  });
  return lines
    .join('\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
