/*
 * Checks that a draft which arrives late does not push aside what the editor already shows. Each
 * case opens the editor in its own way, hands over the same draft and closes twice: the first
 * close shows whether the draft was waiting, the second that it is not offered again.
 */
import { expect, test } from 'vitest';
import type { CreativeTemplate } from '#common/records/creativeTemplate';
import { useEditorOpening } from './editorOpening';
import { normalizeDraft } from './wizard/draft';

type Editor = ReturnType<typeof useEditorOpening>;
const draft = normalizeDraft({}, '一只猫');

test.each<{ why: string; steps: ((editor: Editor) => void)[]; waits: boolean }>([
  { why: 'a stored template', steps: [(editor) => editor.edit({ id: 'a' } as CreativeTemplate)], waits: true },
  { why: 'the form that was chosen instead', steps: [(editor) => editor.startByHand()], waits: false },
  {
    why: 'a form from before the wizard was opened again',
    steps: [(editor) => editor.startByHand(), (editor) => editor.expectDraft()],
    waits: true,
  },
])('a draft does not replace $why', ({ steps, waits }) => {
  const editor = useEditorOpening();
  for (const step of steps) step(editor);
  // Compared by identity below, since opening anew would make another object with another key,
  // even for equal content.
  const typedInto = editor.opening.value;
  editor.takeDraft(draft);
  expect(editor.opening.value).toBe(typedInto);
  editor.close();
  expect(editor.opening.value?.draft).toBe(waits ? draft : undefined);
  editor.close();
  expect(editor.opening.value).toBeUndefined();
});
