/*
 * Checks the agent records in a temporary database: defaults and order on creation, what an update
 * keeps or clears, and what happens to an agent when its persona is deleted.
 */
import { expect, test } from 'vitest';
import { useTemporaryUserData } from '#main/testing/userData';
import { createBot, getBot, listBots, updateBot } from './bots';
import { createPersona, deletePersona } from './personas';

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
  // The missing name reaches the database, which refuses it. Neither failed insert may leave a
  // row, hence the two agents below.
  expect(() => createBot({} as never)).toThrow('NOT NULL');
  expect(() => createBot({ name: '丙', persona_id: 'nobody' })).toThrow('FOREIGN KEY');
  expect(listBots()).toHaveLength(2);
});

test('an update keeps what is left out, and null clears a reference alone', () => {
  const persona = createPersona({ name: '角色', system_prompt: '…' });
  const bot = createBot({ name: '助手', persona_id: persona.id, skill_ids: ['a'], kb_only: 1 });
  // Even an empty update writes a new updated_at, so it is blanked on both sides.
  expect({ ...updateBot(bot.id, {}), updated_at: '' }).toEqual({ ...bot, updated_at: '' });
  expect(updateBot(bot.id, { name: null, description: '说明' } as never)).toMatchObject({
    name: '助手',
    description: '说明',
    persona_id: persona.id,
  });
  expect(updateBot(bot.id, { persona_id: null, skill_ids: [] })).toMatchObject({ persona_id: null, skill_ids: [] });
  expect(updateBot('nobody', { name: 'x' })).toBeNull();
});

test('an agent outlives its persona', () => {
  const persona = createPersona({ name: '角色', system_prompt: '…' });
  const bot = createBot({ name: '助手', persona_id: persona.id });
  deletePersona(persona.id);
  // Comparing the whole agent shows that only the reference changed, not even updated_at.
  expect(getBot(bot.id)).toEqual({ ...bot, persona_id: null });
});
