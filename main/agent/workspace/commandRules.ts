// What every command line of an agent or a script is subject to.
import type { CommandEnd } from '#main/core/processes';

const DANGEROUS_PATTERNS = [
  /rm\s+(-r|-rf|--recursive)\s+[/\\]/i,
  /format\s+[a-z]:/i,
  /del\s+[/\\]/i,
  /rmdir\s+[/\\]/i,
  /shutdown/i,
  /reg\s+(delete|add)/i,
  /net\s+(user|stop)/i,
];

/** Holds where none is asked for, and is the longest that a command of an agent gets. */
export const TIME_LIMIT_MS = 180_000;
export const MAX_OUTPUT_BYTES = 2 * 1024 * 1024;

export function validateCommand(command: string): void {
  if (DANGEROUS_PATTERNS.some((pattern) => pattern.test(command)))
    throw new Error(`Blocked dangerous command: ${command}`);
}

/** Text that the shell takes as it is written, but for commands inside double quotes */
const QUOTED = process.platform === 'win32' ? /"[^"]*"/g : /"(\\.|[^"\\])*"|'[^']*'|\\./g;

/** Whether a command can do nothing but look at files: with no second one beside or inside it, and no file behind it. */
export function onlyLooks(command: string): boolean {
  const isLook = /^\s*(ls|dir|cat|type|grep|rg|findstr)(\s|$)/i.test(command);
  return isLook && !/`|[$<]\(/.test(command) && !/[;&|>\n]/.test(command.trim().replace(QUOTED, ''));
}

/** A time limit counts when it is a finite number above zero. */
export function resolveTimeout(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) && value > 0
    ? Math.max(1, Math.floor(value))
    : TIME_LIMIT_MS;
}

export interface CommandResult {
  exit_code: number;
  stdout: string;
  stderr: string;
  ok: boolean;
}

/** The part of a command's output that a model gets to read. */
export function commandResult({ exitCode, stdout, stderr, failure }: CommandEnd): CommandResult {
  if (exitCode === 0) return { exit_code: 0, stdout: stdout.slice(0, 10_000), stderr: '', ok: true };
  return {
    exit_code: exitCode ?? 1,
    stdout: stdout.slice(0, 8000),
    stderr: [stderr.slice(0, 4000), failure].filter(Boolean).join('\n'),
    ok: false,
  };
}
