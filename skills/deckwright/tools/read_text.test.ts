/*
 * Checks that read_text splits a long text by characters, whichever of three encodings it is
 * stored in.
 */
import { expect, test } from 'vitest';
import { useSkill } from '../testing';

const { run, writeFiles } = useSkill();

test.each([
  { why: 'the plain export of Chinese Excel', character: Buffer.from('d6d0', 'hex') },
  { why: 'UTF-8', character: Buffer.from('中') },
  { why: 'UTF-16 with its mark', mark: Buffer.from('fffe', 'hex'), character: Buffer.from('2d4e', 'hex') },
])('prints the later parts of a text in $why', async ({ mark = Buffer.alloc(0), character }) => {
  // Fills the file with 8003 copies of the character: the first part takes 8000, which leaves
  // three for part 2.
  writeFiles({ 'long.csv': Buffer.concat([mark, Buffer.alloc(character.length * 8003, character)]) });
  expect(await run('read_text', ['long.csv', '2'])).toEqual({ status: 0, stdout: 'part 2 of 2\n中中中\n', stderr: '' });
});
