/*
 * Runs four Pinia stores against one mocked back end. Every api channel leads to the same mock, so
 * a test queues its answers in the order in which the store will make its calls, whichever channel
 * they use. It then compares the state of the store with what those answers should have left
 * there.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { useBotStore } from './bots';
import { useSkillStore } from './function-skills/skills';
import { useMcpStore } from './mcp/mcps';
import { usePromptSkillStore } from './prompt-skills/promptSkills';

const invoke = vi.fn();
beforeEach(() => {
  // A call without a queued answer rejects. Tests also rely on this where the back end has to
  // fail.
  invoke.mockReset().mockRejectedValue(new Error('No test expected this'));
  vi.stubGlobal('api', { bot: { invoke }, mcp: { invoke }, skill: { invoke }, promptSkill: { invoke } });
  // Stores live in the active Pinia, so a new one keeps a test from seeing the lists of the test
  // before it.
  setActivePinia(createPinia());
});

test('a list keeps what it held when loading fails, and takes the newest of two answers', async () => {
  const store = useBotStore();
  invoke.mockResolvedValueOnce([{ id: 'a' }]);
  await store.fetchBots();
  // Nothing is queued for this load, so it meets the default rejection.
  await expect(store.fetchBots()).rejects.toThrow();
  expect([store.bots, store.loading]).toEqual([[{ id: 'a' }], false]);

  let answerLate = (_: unknown) => {};
  // This request stays open until answerLate is called. Its answer therefore arrives after that of
  // the second request, and must not overwrite it.
  invoke.mockReturnValueOnce(new Promise((resolve) => (answerLate = resolve)));
  const late = store.fetchBots();
  invoke.mockResolvedValueOnce([{ id: 'b' }]);
  await store.fetchBots();
  answerLate([{ id: 'a' }]);
  await late;
  expect(store.bots).toEqual([{ id: 'b' }]);
});

test('changes reach the list once the back end has made them', async () => {
  const store = useBotStore();
  invoke.mockResolvedValueOnce({ id: 'a', name: '1' }).mockResolvedValueOnce({ id: 'b' });
  await store.createBot({ name: '1' });
  await store.createBot({ name: '' });
  invoke.mockResolvedValueOnce({ id: 'a', name: '2' });
  await store.updateBot('a', { name: '2' });
  // The agent created last stands first, and the update changes its record in place without moving
  // it.
  expect(store.bots).toEqual([{ id: 'b' }, { id: 'a', name: '2' }]);
  // This delete is rejected, so b must still be there at the end.
  await expect(store.deleteBot('b')).rejects.toThrow();
  invoke.mockResolvedValueOnce(true);
  await store.deleteBot('a');
  expect(store.bots).toEqual([{ id: 'b' }]);
});

test('imported skills come first, and those named like core tools are not offered', async () => {
  const store = useSkillStore();
  const skill = (id: string, name: string) => ({ id, function_def: { name } });
  // file_ops is one of the core tool names: it stays in skills but is missing from userSkills.
  invoke.mockResolvedValueOnce([skill('1', 'calculator'), skill('2', 'file_ops')]);
  await store.fetchSkills();
  invoke.mockResolvedValueOnce({ created: [skill('3', 'weather')], errors: [] });
  await store.importSkills([{}]);
  expect(store.skills.map(({ id }) => id)).toEqual(['3', '1', '2']);
  expect(store.userSkills.map(({ id }) => id)).toEqual(['3', '1']);
});

test('a server that did not start is shown as stopped', async () => {
  const store = useMcpStore();
  // The first answer is for start, the second for the status call that follows. Only the second
  // reaches serverStatus.
  invoke.mockResolvedValueOnce(false).mockResolvedValueOnce('stopped');
  await store.startServer('a');
  expect(store.serverStatus).toEqual({ a: 'stopped' });
});

test('an installed prompt skill is in the list when the installation returns; a written one stands at its end', async () => {
  const store = usePromptSkillStore();
  // If a failed installation fetched the list all the same, that call would find no answer and
  // reject.
  invoke.mockResolvedValueOnce({ success: false, error: '' });
  await store.installFromUrl('https://example.com/a.zip');
  // Success takes two answers, the second one for the reload inside installFromUrl.
  invoke.mockResolvedValueOnce({ success: true, name: 'a' }).mockResolvedValueOnce([{ dirName: 'a', enabled: true }]);
  await store.installFromUrl('https://example.com/a.zip');
  invoke.mockResolvedValueOnce({ dirName: 'b', enabled: true });
  await store.createSkill('b', '', '');
  invoke.mockResolvedValueOnce(undefined);
  await store.toggleSkill('a', false);
  expect(store.skills).toEqual([
    { dirName: 'a', enabled: false },
    { dirName: 'b', enabled: true },
  ]);
});
