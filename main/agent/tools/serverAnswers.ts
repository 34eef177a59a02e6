// What a model gets of an MCP server's answer: files of the workspace in place of their bytes, and nothing twice.
import { randomUUID } from 'node:crypto';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { entryOf, listOf, membersOf } from '#common/loose';
import { pictureExtension, splitDataUrl } from '#common/pictures/imageData';
import { replaceFile } from '#main/core/files';
import { toSentToolName } from '#main/models/toolNames';
import { showImage } from './imageGenTool';

interface SavedFile {
  path: string;
  /** Shows a picture in a reply. */
  markdown?: string;
}

/** An answer whose binary parts lie in `files`, which the model has to learn of however long the answer is. */
export class AnswerWithFiles {
  constructor(
    private readonly answer: unknown,
    readonly files: SavedFile[],
  ) {}

  toJSON() {
    return this.answer;
  }
}

export async function toReadableAnswer(answer: unknown, toolName: string, folder: string): Promise<unknown> {
  const files = new Map<unknown, SavedFile>();
  for (const part of listOf(membersOf(answer).content).map(membersOf)) {
    const { data, blob, mimeType } = part.type === 'resource' ? membersOf(part.resource) : part;
    const written = blob ?? data;
    if (!isBase64(written) || files.has(written)) continue;
    files.set(written, await saveFile(written, String(mimeType), toolName, folder));
  }
  if (!files.size) return withoutRepetition(answer);
  // By value, since structured content may hold the same bytes again.
  const named = JSON.parse(JSON.stringify(answer, (_key, value) => files.get(value) ?? value));
  return new AnswerWithFiles(withoutRepetition(named), [...files.values()]);
}

function isBase64(value: unknown): value is string {
  return typeof value === 'string' && /^[\w+/=\s-]+$/.test(splitDataUrl(value).base64);
}

async function saveFile(written: string, mimeType: string, toolName: string, folder: string): Promise<SavedFile> {
  const bytes = Buffer.from(splitDataUrl(written).base64, 'base64');
  const picture = pictureExtension(bytes);
  const name = `${toSentToolName(toolName)}-${randomUUID().slice(0, 8)}.${picture ?? extensionFor(bytes, mimeType)}`;
  const path = join(folder, name);
  await replaceFile(path, bytes);
  return { path, ...(picture && { markdown: showImage(toolName, path) }) };
}

/** Each is tried on the first bytes, read as Latin-1. */
const SIGNATURES: [extension: string, start: RegExp][] = [
  ['pdf', /^%PDF/],
  ['wav', /^RIFF.{4}WAVE/s],
  ['mp3', /^(ID3|\xff[\xf2\xf3\xfb])/],
  ['ogg', /^OggS/],
  ['flac', /^fLaC/],
];

const OFFICE = 'application/vnd.openxmlformats-officedocument';
const EXTENSIONS: Record<string, string> = {
  'application/json': 'json',
  'application/zip': 'zip',
  [`${OFFICE}.wordprocessingml.document`]: 'docx',
  [`${OFFICE}.spreadsheetml.sheet`]: 'xlsx',
  [`${OFFICE}.presentationml.presentation`]: 'pptx',
  'audio/mp4': 'm4a',
  'audio/mpeg': 'mp3',
  'text/csv': 'csv',
  'text/html': 'html',
  'text/markdown': 'md',
  'text/plain': 'txt',
  'video/mp4': 'mp4',
  'video/webm': 'webm',
};

function extensionFor(bytes: Buffer, mimeType: string): string {
  const start = bytes.toString('latin1', 0, 12);
  const type = mimeType.split(';')[0]?.trim().toLowerCase();
  return SIGNATURES.find(([, signature]) => signature.test(start))?.[0] ?? entryOf(EXTENSIONS, type) ?? 'bin';
}

/** Most servers say the same as text and as structured content. */
function withoutRepetition(answer: unknown): unknown {
  const { structuredContent, ...rest } = membersOf(answer);
  if (structuredContent === undefined) return answer;
  return isSaid(structuredContent, listOf(rest.content).map(formsOf)) ? rest : answer;
}

/** What a part says: itself, its text, and the value that its text holds as JSON. */
function formsOf(part: unknown): unknown[] {
  const { text } = membersOf(part);
  if (typeof text !== 'string') return [part];
  try {
    return [part, text, JSON.parse(text)];
  } catch {
    return [part, text];
  }
}

/** Under these names texts and lists stand in structured content, which has to be a record. */
const WRAPPINGS = ['content', 'result'];

function isSaid(value: unknown, parts: unknown[][]): boolean {
  if (parts.flat().some((form) => isDeepStrictEqual(form, value))) return true;
  if (Array.isArray(value)) {
    return value.length === parts.length && value.every((each, index) => isSaid(each, parts.slice(index, index + 1)));
  }
  const [[name, wrapped] = ['', undefined], ...others] = Object.entries(membersOf(value));
  return !others.length && WRAPPINGS.includes(name) && isSaid(wrapped, parts);
}
