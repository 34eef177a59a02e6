// For tests: programs of the system are found through PATH, so a test can put its own in front.
import { chmodSync, existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { afterAll } from 'vitest';

interface FakePrograms {
  folder: string;
  /** Puts a program in front of the system's one. It records its arguments and then runs this shell script. */
  install(name: string, script?: string): void;
  /** The arguments of each call of a program so far. */
  calls(name: string): string[][];
}

export function useFakePrograms(): FakePrograms {
  const folder = mkdtempSync(join(tmpdir(), 'trellisk-programs-'));
  const before = process.env.PATH;
  process.env.PATH = [folder, before].join(delimiter);
  afterAll(() => {
    process.env.PATH = before;
    rmSync(folder, { recursive: true, force: true });
  });
  return {
    folder,
    install(name, script = '') {
      const record = `{ printf '%s\\0' "$@"; printf '\\n\\0'; } >> '${folder}/${name}.calls'`;
      writeFileSync(join(folder, name), `#!/bin/sh\n${record}\n${script}\n`);
      chmodSync(join(folder, name), 0o755);
      rmSync(join(folder, `${name}.calls`), { force: true });
    },
    calls(name) {
      const file = join(folder, `${name}.calls`);
      const text = existsSync(file) ? readFileSync(file, 'utf8') : '';
      return text
        .split('\n\0')
        .slice(0, -1)
        .map((call) => call.split('\0').slice(0, -1));
    },
  };
}
