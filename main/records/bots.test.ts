import { expect, test } from 'vitest';
import { getDatabase } from '../core/database.js';
import { useTemporaryUserData } from '../testing.js';
import { createBot, getBot, listBots, removeFromBots, updateBot } from './bots.js';
import { createPersona, deletePersona } from './personas.js';

useTemporaryUserData();

test('an agent made with a name alone has the defaults, and the newest stands first', () => {
  const first = createBot({ name: '甲' });
  expect(first).toMatchObject({
    description: '',
    model_provider_id: null,
    persona_id: null,
    kb_only: 0,
    skill_ids: [],
    tool_approval: 'destructive',
    enable_image_gen: 0,
  });
  const second = createBot({ name: '乙' });
  expect(listBots().map(({ id }) => id)).toEqual([second.id, first.id]);
  expect(() => createBot({} as never)).toThrow('NOT NULL');
  expect(() => createBot({ name: '丙', persona_id: 'nobody' })).toThrow('FOREIGN KEY');
  expect(listBots()).toHaveLength(2);
});

test('an update keeps what is left out, and null clears a reference alone', () => {
  const persona = createPersona({ name: '角色', system_prompt: '…' });
  const bot = createBot({ name: '助手', persona_id: persona.id, skill_ids: ['a'], kb_only: 1 });
  expect({ ...updateBot(bot.id, {}), updated_at: '' }).toEqual({ ...bot, updated_at: '' });
  expect(updateBot(bot.id, { name: null, description: '说明' } as never)).toMatchObject({
    name: '助手',
    description: '说明',
    persona_id: persona.id,
  });
  expect(updateBot(bot.id, { persona_id: null, skill_ids: [] })).toMatchObject({ persona_id: null, skill_ids: [] });
  expect(updateBot('nobody', { name: 'x' })).toBeNull();
});

test('what is deleted elsewhere leaves the agents that name it, and nothing else changes there', () => {
  const persona = createPersona({ name: '角色', system_prompt: '…' });
  const bot = createBot({ name: '助手', persona_id: persona.id, skill_ids: ['s1', 's10', 's2'], mcp_ids: ['s1'] });
  getDatabase().prepare("UPDATE bots SET skill_ids = 'broken' WHERE id <> ?").run(bot.id);
  removeFromBots('skill_ids', 's1');
  deletePersona(persona.id);
  expect(getBot(bot.id)).toEqual({ ...bot, persona_id: null, skill_ids: ['s10', 's2'] });
});
