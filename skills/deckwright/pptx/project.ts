import { readFileSync } from 'node:fs';
import { basename, join, resolve } from 'node:path';
import { CANVAS_FORMATS } from '../shared/canvasFormats';
import type { ImageSize } from '../shared/imageHeader';
import { type Report, utcDate } from '../shared/tool';

interface ProjectInfo {
  name: string;
  /** The canvas key that the project's lock file names; other words there count for nothing. */
  format?: string;
}

export function getProjectInfo(projectPath: string): ProjectInfo {
  const info: ProjectInfo = { name: basename(resolve(projectPath)) };
  let lock: string;
  try {
    lock = readFileSync(join(projectPath, 'spec_lock.md'), 'utf8').slice(0, 1000);
  } catch {
    return info; // a project needs no lock file
  }
  const word = /format[:\s]+(\w+)/i.exec(lock)?.[1] ?? '';
  if (CANVAS_FORMATS.has(word)) info.format = word;
  info.name = /project_name[: \t]+(.*)/i.exec(lock)?.[1]?.trim() || info.name;
  return info;
}

/** The name of a new presentation: the project's, cut and cleaned to what file names can hold, and the time in UTC. */
export function presentationFileName(projectName: string, time: Date): string {
  // biome-ignore lint/suspicious/noControlCharactersInRegex: file names can't hold them
  let name = projectName.replace(/[<>:"/\\|?*\u0000-\u001f]/g, '_');
  while (Buffer.byteLength(name) > 200) name = [...name].slice(0, -1).join('');
  const clock = time.toISOString().slice(11, 19).replace(/:/g, '');
  return `${name}_${utcDate(time)}_${clock}.pptx`;
}

/** Decides the size of all slides from the wanted format or else from the first page. */
export function chooseCanvas(format: string | undefined, firstPage: Buffer, report: Report): ImageSize {
  const standard = CANVAS_FORMATS.get('ppt169') as ImageSize;
  if (format) return CANVAS_FORMATS.get(format) ?? standard;

  const beginning = firstPage.toString('utf8', 0, 8000).slice(0, 2000);
  const viewBox = /viewBox="([^"]*)"/.exec(beginning)?.[1] ?? '';
  const known = [...CANVAS_FORMATS.values()].find((canvas) => canvas.viewbox === viewBox);
  if (known) {
    report(`  Detected canvas format: ${known.name}`);
    return known;
  }
  const [, , width = 0, height = 0] = viewBox
    .trim()
    .split(/[\s,]+/)
    .map(Number.parseFloat);
  if (width > 0 && height > 0) {
    const size = { width: Math.round(width), height: Math.round(height) };
    report(`  Using SVG viewBox dimensions: ${size.width} x ${size.height} px`);
    return size;
  }
  report('  Using default format: PPT 16:9');
  return standard;
}
