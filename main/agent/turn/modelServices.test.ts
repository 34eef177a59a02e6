import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest';
import { setCloudPermissions } from '#main/cloud/cloudAccount';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { createModelProvider } from '#main/models/modelProviders';
import { callLLMFromPage } from '#main/models/pageCalls';
import { createBot } from '#main/records/bots';
import { createConversation, getConversation } from '#main/records/conversations';
import { addMessage, getMessages } from '#main/records/messages';
import { CHAT_KINDS, chatKind } from '#main/testing/chatKinds';
import { startServiceKind } from '#main/testing/serviceKind';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { upsertSummary } from '../context/summaries';
import { sendMessage } from './chatTurn';

useTemporaryUserData();
beforeAll(() => {
  vi.spyOn(console, 'log').mockImplementation(() => {});
  setCloudToken('token');
  setCloudPermissions({ allow_custom_provider: true });
});
afterAll(() => vi.restoreAllMocks());

const PICTURE = 'data:image/png;base64,AAAA';

test.each(CHAT_KINDS)('a whole conversation with %s', async (name) => {
  const service = await startServiceKind('/v1/chat/completions', chatKind(name));
  onTestFinished(service.stop);
  const window = createTestWindow();
  const { id: provider } = createModelProvider({ name, type: 'openai', api_base: service.url, api_key: '' });
  const bot = createBot({ name, model_provider_id: provider, model_id: 'm', tool_approval: 'off' });
  const { id: conversation_id } = createConversation(bot.id);
  const send = (content: string, ...pictures: string[]) =>
    sendMessage({
      conversationId: conversation_id,
      botId: bot.id,
      content,
      attachments: pictures.map((data) => ({ name: 'a.png', type: 'image', data })),
    });
  upsertSummary(conversation_id, '摘要', 3); // a system message of its own
  addMessage({ conversation_id, role: 'assistant', content: '图片' });
  // What other models have called before, also one of the same service
  const call = { id: 'other', type: 'function' as const, function: { name: 'file_ops', arguments: '{"action"' } };
  const reasoning_details = [{ type: 'reasoning.text', text: '别人的' }];
  for (const [provider_id, model_id] of [['other', 'm'] as const, [provider, 'other'] as const]) {
    const thoughts = { provider_id, model_id, reasoning_details, extra_content: ['别人的'] };
    addMessage({ conversation_id, role: 'assistant', content: '', tool_calls: [call] }, thoughts);
    addMessage({ conversation_id, role: 'tool', content: '{}', tool_call_id: 'other' });
  }
  addMessage({ conversation_id, role: 'assistant', content: '', tool_calls: [{ ...call, id: 'stopped' }] });

  await send('查一下文件');
  await expect.poll(() => getConversation(conversation_id)?.title).toBe('好的');
  await send('', PICTURE);
  await send('再查一次');
  const refusals = service.refusals.length;
  await send('谢谢');
  expect(service.refusals).toHaveLength(refusals);

  const options = { max_tokens: 100, response_format: { type: 'json_object' } };
  const question = [{ role: 'user' as const, content: '?' }];
  expect(await callLLMFromPage(window, provider, 'm', question, options)).toBe('好的');

  expect(new Set(service.refusals).size).toBe(service.refusals.length); // none is met twice
  const stored = getMessages(conversation_id);
  expect(JSON.stringify(stored)).not.toMatch(/想一想|signed|别人的/);
  const said = stored.filter(({ role }) => role === 'assistant');
  expect(said.filter(({ content }) => content.endsWith('好的'))).toHaveLength(4);
  const [callsOfOthers, , , ...own] = said.filter(({ tool_calls }) => tool_calls.length);
  expect(callsOfOthers?.tool_calls).toEqual([call]);
  const sent = JSON.stringify(service.requests);
  expect([own.length, sent.includes('当前模型不能调用工具')]).toEqual(own.length ? [4, false] : [0, true]);
  expect(sent.includes('[图片：当前模型看不到]')).toBe(!sent.includes(PICTURE));
});
