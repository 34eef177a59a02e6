/*
 * Checks that the renderer's `api.chat` calls turn a document into text. One started application
 * serves the test, and all three calls go out from inside its page: the PDF by path, the same PDF
 * as bytes, and those bytes under another extension.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { type Application, root, startApplication } from '../application';

let application: Application;
let page: Page;

beforeAll(async () => {
  application = startApplication();
  page = await application.page();
});
afterAll(() => application.stop());

test('documents give their text to a page, as files and as bytes', async () => {
  const path = join(root, 'main/knowledge/reading/fixtures/plan.pdf');
  // A plain number array survives the trip into the page; the typed array is rebuilt there.
  const bytes = [...readFileSync(path)];
  const [file, dropped, failure] = await page.evaluate(
    ([path, bytes]) => {
      const buffer = new Uint8Array(bytes);
      return Promise.all([
        api.chat.invoke('readDocument', path),
        api.chat.invoke('parseDocumentBuffer', { buffer, ext: 'pdf' }),
        api.chat.invoke('parseBuffer', { buffer, ext: 'docx' }),
      ]);
    },
    [path, bytes] as const,
  );
  expect(file).toMatchObject({ ok: true, text: expect.stringContaining('第一季度完成市场调研') });
  expect(dropped).toEqual(file);
  // A failed parse resolves with a message string, so `Promise.all` doesn't reject.
  expect(failure).toMatch(/^\[文档解析失败：.*（解析器=error, 扩展名=docx）\]$/);
});
