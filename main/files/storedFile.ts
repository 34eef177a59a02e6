// Answers the pages' requests for stored files: whole, as one range of bytes, or as a thumbnail.
import { open, stat } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { entryOf } from '#common/loose';
import { extensionOf } from '#common/paths';
import { type Answer, sendAnswer, textAnswer } from './answers';
import { pathOfFileQuery } from './paths';
import { getThumbnailBytes, getThumbnailPlaceholderBytes, queueThumbnail } from './thumbnails';

const TYPES: Record<string, string> = {
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  webp: 'image/webp',
  gif: 'image/gif',
  svg: 'image/svg+xml',
  mp4: 'video/mp4',
  webm: 'video/webm',
  mov: 'video/quicktime',
  mkv: 'video/x-matroska',
  mpeg: 'video/mpeg',
  mpg: 'video/mpeg',
};

/**
 * A player asks for all the rest of a file and holds its connection while it has read enough. A browser has six of
 * them, so a page of videos would keep every picture waiting; given a piece, the player asks again when it needs more.
 */
const PLAYER_PIECE_BYTES = 512 * 1024;

const READABLE_ANYWHERE = { 'Access-Control-Allow-Origin': '*' };

function getLocalFileMime(filePath: string): string {
  return entryOf(TYPES, extensionOf(filePath)) ?? 'application/octet-stream';
}

/** Answers `/file?rel=…` and `/file?p=…`, the server's form of a `local-file:` address. */
export async function serveStoredFile(
  request: IncomingMessage,
  response: ServerResponse,
  query: URLSearchParams,
): Promise<void> {
  try {
    await sendAnswer(response, await answerFor(request, query));
  } catch (error) {
    console.error('local-file protocol error:', error);
    if (response.headersSent) response.destroy();
    else await sendAnswer(response, textAnswer(500, 'Error'));
  }
}

async function answerFor(request: IncomingMessage, query: URLSearchParams): Promise<Answer> {
  const path = pathOfFileQuery(query);
  try {
    if (!path) return textAnswer(404, 'Not found');
    if (query.get('thumb') === '1') return await thumbnailAnswer(path);
    return await createLocalFileResponse(path, request);
  } catch (error) {
    const isMissing = ['ENOENT', 'ENOTDIR'].includes((error as NodeJS.ErrnoException).code ?? '');
    if (isMissing) return textAnswer(404, 'Not found');
    throw error;
  }
}

async function thumbnailAnswer(path: string): Promise<Answer> {
  await stat(path);
  const thumbnail = await getThumbnailBytes(path, false);
  if (!thumbnail) void queueThumbnail(path);
  const { bytes, contentType } = thumbnail ?? getThumbnailPlaceholderBytes();
  return {
    status: 200,
    headers: {
      'Content-Type': contentType,
      // The placeholder must not outlive the moment, and a picture may change in place.
      'Cache-Control': thumbnail ? 'no-cache' : 'no-store',
      ...READABLE_ANYWHERE,
    },
    length: bytes.length,
    body: bytes,
  };
}

/** The whole file or the one range that the request asks for. Fails when there is no such file. */
async function createLocalFileResponse(filePath: string, request: IncomingMessage): Promise<Answer> {
  const { method, headers: asked } = request;
  // Looked at before it is opened: a pipe would keep the opening waiting for ever.
  if (!(await stat(filePath)).isFile()) throw new Error(`Not a file: ${filePath}`);
  const file = await open(filePath);
  let isHandedOver = false;
  try {
    const { size, mtimeMs } = await file.stat();
    const version = `"${size.toString(36)}-${mtimeMs.toString(36)}"`;
    const headers = {
      'Content-Type': getLocalFileMime(filePath),
      'Accept-Ranges': 'bytes',
      'Cache-Control': 'no-cache', // the browser asks each time, since a picture may change in place
      ETag: version,
      ...READABLE_ANYWHERE,
    };
    if (asked['if-none-match'] === version) return { status: 304, headers };

    const isSameFile = !asked['if-range'] || asked['if-range'] === version;
    const openLength = asked['sec-fetch-dest'] === 'video' ? PLAYER_PIECE_BYTES : size;
    const range = isSameFile ? parseRange(asked.range, size, openLength) : undefined;
    const { start, end } = range ?? { start: 0, end: size - 1 };
    const length = end - start + 1;
    isHandedOver = method !== 'HEAD' && length > 0;
    return {
      status: range ? 206 : 200,
      headers: { ...headers, ...(range && { 'Content-Range': `bytes ${start}-${end}/${size}` }) },
      length,
      body: isHandedOver ? file.createReadStream({ start, end }) : undefined,
    };
  } finally {
    if (!isHandedOver) await file.close();
  }
}

/**
 * Undefined where the whole file is to be sent: no range, several of them, or one that holds nothing. A range without
 * a last position holds at most `openLength` bytes.
 */
function parseRange(header: string | undefined, size: number, openLength: number) {
  const [, first, last] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (!first && !last) return undefined;
  const start = first ? Number(first) : Math.max(0, size - Number(last));
  const askedEnd = last ? Number(last) : start + openLength - 1;
  const end = first ? Math.min(askedEnd, size - 1) : size - 1;
  return start <= end ? { start, end } : undefined;
}
