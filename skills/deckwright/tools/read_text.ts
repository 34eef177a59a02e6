import { readFileSync } from 'node:fs';
import { decodeText } from '#common/textEncoding';
import { runMain, startCommand } from '../shared/tool';

/** Short enough to reach the agent uncut. */
const PART_LENGTH = 8000;

/** Prints one part of a long text, whatever encoding it was saved in. */
function main([path, number = '1']: string[]): number {
  if (path === undefined) {
    console.log(`Usage: ${startCommand()} <file> [part]`);
    return 1;
  }
  const text = decodeText(readFileSync(path));
  const part = Number(number);
  console.log(`part ${part} of ${Math.ceil(text.length / PART_LENGTH)}`);
  console.log(text.slice((part - 1) * PART_LENGTH, part * PART_LENGTH));
  return 0;
}

runMain(main);
