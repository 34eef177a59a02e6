// Downloads the archive of a prompt skill and puts the skill into the user's folder.

import { isUtf8 } from 'node:buffer';
import { createWriteStream, existsSync } from 'node:fs';
import { cp, mkdir, mkdtemp, readdir, readFile, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { messageOf } from '#common/errors';
import type { SkillInstallResult } from '#common/records/promptSkill';
import { sendRequest } from '#main/core/http';
import { timeLimit } from '#main/core/timeLimit';
import { getSkillsDir } from './promptSkills';
import { chooseInTurn, flushFolder, placeSkillFolder, SKILL_FILE } from './skillFolders';
import { folderNameOf, nameLineOf } from './skillText';

const DOWNLOAD_LIMIT_MS = 120_000;
const UNPACK_LIMIT_MS = 30_000;
const SMALL_ANSWER_BYTES = 10_000;
const UNKNOWN_NAME = 'unknown-skill';

/** Never fails, and a failed installation leaves no trace. */
export async function installSkillFromUrl(url: string): Promise<SkillInstallResult> {
  const work = await mkdtemp(join(tmpdir(), 'skill-install-'));
  try {
    const extracted = join(work, 'extracted');
    await extractZip(await downloadArchive(url), extracted);
    console.log(`[skill-install] extracted contents:\n${(await listContents(extracted)).join('\n')}`);
    const source = await findSkillMd(extracted);
    if (!source) throw new Error('No SKILL.md found in archive');
    return { success: true, name: await chooseInTurn(() => installFolder(source)) };
  } catch (error) {
    return { success: false, error: messageOf(error) };
  } finally {
    await rm(work, { recursive: true, force: true }).catch(() => {});
  }
}

async function downloadArchive(url: string): Promise<Buffer> {
  const { type, body } = await download(url, 'Download failed');
  const beginning = body.toString('latin1', 0, 50).replace(/[^\x20-\x7e]/g, '.');
  console.log(`[skill-install] url=${url} contentType=${type} size=${body.length} first50=${beginning}`);
  const isAnswer = type.includes('json') || (body.length < SMALL_ANSWER_BYTES && body[0] === '{'.charCodeAt(0));
  return isAnswer ? followAnswer(body) : body;
}

async function download(url: string, complaint: string): Promise<{ type: string; body: Buffer }> {
  const response = await sendRequest(url, { timeoutMs: DOWNLOAD_LIMIT_MS });
  if (!response.ok) throw new Error(`${complaint}: ${response.status}`);
  return { type: response.headers.get('content-type') ?? '', body: Buffer.from(await response.arrayBuffer()) };
}

interface DownloadAnswer {
  url?: string;
  download_url?: string;
  data?: { url?: string; download_url?: string };
}

/** Some markets answer with the place of the archive instead of the archive. */
async function followAnswer(body: Buffer): Promise<Buffer> {
  let text: string;
  try {
    const answer = JSON.parse(body.toString()) as DownloadAnswer;
    text = JSON.stringify(answer);
    console.log('[skill-install] JSON response:', text.slice(0, 500));
    const url = answer.data?.url || answer.data?.download_url || answer.url || answer.download_url;
    if (url) {
      console.log(`[skill-install] following download URL: ${url}`);
      const { body: archive } = await download(url, 'Actual download failed');
      console.log(`[skill-install] actual file size=${archive.length}`);
      return archive;
    }
  } catch (error) {
    throw new Error(`Failed to parse download response: ${messageOf(error)}`);
  }
  throw new Error(`API returned JSON but no download URL found: ${text.slice(0, 200)}`);
}

const FILE_TYPE = 0o170000;
const LINK = 0o120000;
const UTF8_NAME = 0x800;

/** An entry whose path leads out of the folder fails the whole archive; links are left out. */
async function extractZip(archive: Buffer, folder: string): Promise<void> {
  const { fromBufferPromise, getFileNameLowLevel, validateFileName } = await import('yauzl');
  const limit = timeLimit(UNPACK_LIMIT_MS);
  await mkdir(folder, { recursive: true });
  const zip = await fromBufferPromise(archive, { decodeStrings: false });
  for await (const entry of zip.eachEntry()) {
    limit.throwIfAborted();
    // Many programs write names as UTF-8 without saying so.
    const flags = entry.generalPurposeBitFlag | (isUtf8(entry.fileNameRaw) ? UTF8_NAME : 0);
    const name = getFileNameLowLevel(flags, entry.fileNameRaw, entry.extraFields, false);
    const refusal = validateFileName(name);
    if (refusal) throw new Error(refusal);
    const mode = entry.externalFileAttributes >>> 16;
    if ((mode & FILE_TYPE) === LINK) continue;
    const target = join(folder, name);
    if (name.endsWith('/')) {
      await mkdir(target, { recursive: true });
      continue;
    }
    await mkdir(dirname(target), { recursive: true });
    const isProgram = (mode & 0o111) !== 0;
    const content = await zip.openReadStreamPromise(entry);
    await pipeline(content, createWriteStream(target, { mode: isProgram ? 0o755 : 0o644 }), { signal: limit });
  }
}

async function listContents(folder: string, indent = ''): Promise<string[]> {
  const lines: string[] = [];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    lines.push(`${indent}${entry.name}${entry.isDirectory() ? '/' : ''}`);
    if (entry.isDirectory()) lines.push(...(await listContents(join(folder, entry.name), `${indent}  `)));
  }
  return lines;
}

/** The first folder that holds a skill. */
async function findSkillMd(folder: string): Promise<string | undefined> {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    if (entry.name === SKILL_FILE && entry.isFile()) return folder;
    const found = entry.isDirectory() && (await findSkillMd(join(folder, entry.name)));
    if (found) return found;
  }
  return undefined;
}

/** Takes the place of an installed skill of the same name, never that of another one. */
async function installFolder(source: string): Promise<string> {
  const skillsDir = await getSkillsDir();
  const name = nameLineOf(await readFile(join(source, SKILL_FILE), 'utf8'));
  const wanted = folderNameOf(name ?? UNKNOWN_NAME);
  let folder = wanted;
  for (let number = 2; await holdsAnother(join(skillsDir, folder), name); number++) folder = `${wanted}-${number}`;
  await placeSkillFolder(skillsDir, folder, async (incoming) => {
    await cp(source, incoming, { recursive: true });
    await flushFolder(incoming);
  });
  return name ?? UNKNOWN_NAME;
}

async function holdsAnother(folder: string, name: string | undefined): Promise<boolean> {
  if (!existsSync(folder)) return false;
  const text = await readFile(join(folder, SKILL_FILE), 'utf8').catch(() => '');
  return !name || nameLineOf(text) !== name;
}
