// One application per user-data folder. The system frees the lock with the process that held it, however it ended;
// a local socket beside it carries what a second start wants of the first.
import { createHash } from 'node:crypto';
import { mkdirSync, rmSync, truncateSync } from 'node:fs';
import { createRequire } from 'node:module';
import { connect, createServer, type Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';

// The browser's start waits for the lock, and `import` takes twice as long with this package.
const Database: typeof import('better-sqlite3') = createRequire(import.meta.url)('better-sqlite3');

export type Command = 'show' | 'quit' | 'version';

export interface InstanceLock {
  /** What a second start asks for; the answer is the version, or a line for its console. */
  serve(answer: (command: Command) => Promise<string>): void;
  release(): void;
}

const ANSWERS_WITHIN_MS = 15_000;
const LETS_GO_WITHIN_MS = 5000;

/** Paths of sockets end at 107 bytes and are cut without a word, so that two deep folders would share one. */
function socketPath(folder: string): string {
  const name = createHash('sha256').update(folder).digest('hex').slice(0, 24);
  if (process.platform === 'win32') return `\\\\.\\pipe\\trellisk-${name}`;
  const path = join(folder, 'application.sock');
  return Buffer.byteLength(path) <= 100 ? path : join(tmpdir(), `trellisk-${name}.sock`);
}

/** Answers nothing when another process holds the lock. After a relaunch the one before may still be ending. */
export async function takeLock(folder: string, waitMs = 0): Promise<InstanceLock | undefined> {
  const path = join(folder, 'lock');
  const until = Date.now() + waitMs;
  for (;;) {
    const free = lockFile(path);
    if (free) return holdLock(folder, free);
    if (Date.now() >= until) return;
    await pause(50);
  }
}

/** Answers what frees the lock again, or nothing while another process holds it. */
function lockFile(path: string): (() => void) | undefined {
  let file: import('better-sqlite3').Database | undefined;
  try {
    mkdirSync(dirname(path), { recursive: true, mode: 0o700 });
    file = new Database(path, { timeout: 0 });
    file.exec('BEGIN EXCLUSIVE');
    return () => file?.close();
  } catch (error) {
    file?.close();
    const { code, message } = error as Error & { code?: string };
    if (code === 'SQLITE_BUSY') return;
    if (code !== 'SQLITE_NOTADB' && code !== 'SQLITE_CORRUPT')
      throw new Error(`无法使用 ${path}：${message}`, { cause: error });
    truncateSync(path); // it only ever holds the lock; in its place a new file could be locked beside the old one
    return lockFile(path);
  }
}

function holdLock(folder: string, free: () => void): InstanceLock {
  const path = socketPath(folder);
  if (process.platform !== 'win32') rmSync(path, { force: true });
  const open = new Set<Socket>();
  const waiting: Socket[] = [];
  let answer: ((command: Command) => Promise<string>) | undefined;

  const serve = (socket: Socket) => {
    socket.once('data', async (data) => {
      const text = await answer?.(data.toString() as Command).catch((error) => String(error.message));
      socket.write(text || ' ');
    });
  };
  const server = createServer((socket) => {
    open.add(socket);
    socket.on('error', () => {}).on('close', () => open.delete(socket));
    if (answer) serve(socket);
    else waiting.push(socket); // asked while we are still starting
  });
  server.on('error', (error) => console.error('Other starts cannot be heard:', error.message));
  server.listen(path).unref();
  return {
    serve(run) {
      answer = run;
      waiting.splice(0).forEach(serve);
    },
    release() {
      server.close();
      for (const socket of open) socket.destroy();
      free();
    },
  };
}

/**
 * Hands a command to the application that runs over this folder. Answers its line, or nothing when none runs;
 * after "quit" the line comes once that process has gone.
 */
export async function askRunning(folder: string, command: Command): Promise<string | undefined> {
  const until = Date.now() + ANSWERS_WITHIN_MS;
  while (Date.now() < until) {
    const answer = await askOnce(folder, command);
    if (answer !== undefined) return answer;
    const lock = await takeLock(folder);
    if (lock) {
      lock.release();
      return;
    }
    await pause(50); // it holds the lock and doesn't listen yet
  }
  throw new Error('应用正在运行，但没有响应。');
}

/**
 * Takes the lock unless this very version holds it. Another version is ended first: where an update only replaces the
 * files, the one from before would serve on for ever.
 */
export async function takeLockAs(version: string, folder: string, waitMs = 0): Promise<InstanceLock | undefined> {
  const lock = await takeLock(folder, waitMs);
  if (lock) return lock;
  const running = await askRunning(folder, 'version');
  if (running === version) return;
  if (running !== undefined) await askRunning(folder, 'quit');
  return takeLock(folder, LETS_GO_WITHIN_MS);
}

function askOnce(folder: string, command: Command): Promise<string | undefined> {
  return new Promise((resolve) => {
    let answer: string | undefined;
    const socket = connect(socketPath(folder), () => socket.write(command));
    socket.on('data', (data) => {
      answer = data.toString().trim();
      if (command !== 'quit') socket.end();
    });
    socket.on('error', () => {}).on('close', () => resolve(answer));
  });
}
