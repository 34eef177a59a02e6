/*
 * Checks the walk up to the folder with `package.json` against the project's own tree, and the
 * version's form.
 */
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { applicationRoot, applicationVersion } from './application';

test('the application finds its own folder and version', () => {
  expect(existsSync(join(applicationRoot(), 'resources'))).toBe(true);
  expect(applicationVersion()).toMatch(/^\d+\.\d+\.\d+$/);
});
