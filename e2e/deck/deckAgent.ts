// An agent that follows the presentation skill, with scripted replies in the model's place.
import { renameSync } from 'node:fs';
import { join } from 'node:path';
import { expect } from 'vitest';
import { newUserData } from '../application';
import { startSignedIn } from '../signedIn';
import { readShipped } from './deckFiles';

export interface Call {
  name: string;
  arguments: Record<string, unknown>;
}

export const files = (action: string, path: string, more = {}): Call => ({
  name: 'file_ops',
  arguments: { action, path, ...more },
});

export const USE_SKILL: Call = { name: 'use_skill', arguments: { skill_name: 'deckwright' } };

/** A fresh installation with the shipped skills, in a folder whose name holds a blank and Chinese. */
export async function startDeckAgent() {
  const plain = newUserData();
  const userData = `${plain} 我的资料`;
  renameSync(plain, userData);
  const running = await startSignedIn({ userData, env: { TRELLISK_SKILLS: '' } });
  const { cloud, page } = running;
  await cloud.control('PATCH /timing', { image_ms: 1, chunk_ms: 0 });
  const where = await page.evaluate(async () => {
    const bot = await api.bot.invoke('create', { name: '演示', enable_image_gen: 1, tool_approval: 'off' });
    const model = (model_id: string) => ({ provider_id: 'cloud:default', model_id });
    const chat = await api.chat.invoke(
      'createConversation',
      bot.id,
      '汇报',
      model('gpt-4o-mini'),
      model('gpt-image-1'),
    );
    return { botId: bot.id, conversationId: chat.id };
  });
  const skillDir = join(userData, 'skills/deckwright');
  const messages = () => page.evaluate((id) => api.chat.invoke('getMessages', id), where.conversationId);

  return {
    ...running,
    skillDir,
    workspace: join(userData, 'workspaces', where.conversationId),

    /** The command that holds these words, word for word from the skill's text, with its placeholders filled in. */
    command(words: string, values: Record<string, string | number> = {}, document = 'SKILL.md'): Call {
      const spans = readShipped(document).match(/(?<=`)(?:node|python3) [^`]+/g) ?? [];
      const written = spans.find((span) => span.includes(words));
      if (!written) throw new Error(`${document} gives no command with ${words}`);
      const command = written
        .replace(/\$\{SKILL_DIR\}/g, skillDir)
        .replace(/<(\w+)>/g, (_, name: string) => String(values[name]));
      return { name: 'run_command', arguments: { command } };
    },

    /** Plays one turn, in which every call must run and succeed. Answers what the calls gave, round by round. */
    async play(content: string, rounds: Call[][]): Promise<string[][]> {
      const before = (await messages()).length;
      const isOrdering = rounds.at(-1)?.some(({ name }) => name === 'image_gen'); // that ends a turn by itself
      const replies = [...rounds.map((tool_calls) => ({ tool_calls })), ...(isOrdering ? [] : [{ content: '好了。' }])];
      // the request for the conversation's summary must not take one of them
      const forTheAgent = replies.map((reply) => ({ ...reply, contains: '[工作区目录]' }));
      await cloud.control('POST /replies', forTheAgent);
      await page.evaluate((request) => api.chat.invoke('sendMessage', request), { ...where, content });
      const results = (await messages()).slice(before).flatMap(({ role, content }) => (role === 'tool' ? content : []));
      expect(results).toHaveLength(rounds.flat().length);
      for (const result of results) expect(result).not.toMatch(/^\{"error"|"ok":false|tool result truncated/);
      return rounds.map((calls) => results.splice(0, calls.length));
    },
  };
}
