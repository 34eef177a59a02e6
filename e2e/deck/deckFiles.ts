// The files of the presentation skill as it is built.
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { root } from '../application';

export const SHIPPED = join(root, 'resources/bundled-skills/deckwright');

export const readShipped = (name: string) => readFileSync(join(SHIPPED, name), 'utf8');

/** All shipped files by their paths in the skill, but for the icons. */
export const shippedFiles = () =>
  readdirSync(SHIPPED, { recursive: true, encoding: 'utf8' }).filter(
    (name) => /\.\w+$/.test(name) && !/^templates\/icons\/.+\//.test(name),
  );

const LONG_PATH = 'x'.repeat(260);

/** What `file_ops` answers when a shipped file is read, at worst. */
export const answerTo = (name: string) =>
  JSON.stringify({ content: readShipped(name), path: LONG_PATH, workspace: LONG_PATH });

/** The files that an agent reads with `file_ops`; the instructions come by `use_skill`. */
export const readableFiles = () => shippedFiles().filter((name) => /(?<!SKILL)\.(md|json|svg)$/.test(name));
