/*
 * Checks which capabilities a model gets from its name or its cloud type, and how a list of models
 * is split and ordered.
 */
import { expect, test } from 'vitest';
import { groupAndSort, hasCap, type ModelCapability } from './modelCapabilities';

const ALL: ModelCapability[] = ['chat', 'vision', 'image', 'embedding', 'rerank', 'tts', 'asr'];

test.each<[model: string, cloudType: string | undefined, caps: ModelCapability[]]>([
  ['text-embedding-3-small', undefined, ['embedding']],
  ['bge-reranker-v2', undefined, ['rerank']],
  ['whisper-1', undefined, ['asr']],
  ['tts-1', undefined, ['tts']],
  ['gpt-image-1', undefined, ['image']],
  ['GPT-4o-mini', undefined, ['chat', 'vision']],
  ['deepseek-chat', undefined, ['chat']],
  ['', undefined, []],
  ['gpt-image-1', 'Chat', ['chat', 'vision']],
  ['deepseek-chat', 'vision', ['vision']],
  ['deepseek-chat', 'video', []],
  ['deepseek-chat', '', []],
])('%s of the cloud type %s', (model, cloudType, caps) => {
  // Filtering `ALL` puts the result in the order of `ALL`, so the expected lists must follow that
  // order too.
  expect(ALL.filter((capability) => hasCap(model, capability, cloudType))).toEqual(caps);
});

test('recent models come first, then the fitting ones, then the rest', () => {
  const cloudTypeOf = (model: string) => (model === 'b' ? 'image' : 'chat');
  // `b` has the cloud type `image`, yet its hint is enough to recommend it for chat.
  expect(groupAndSort(['d', 'a', 'c', 'b'], 'chat', { cloudTypeOf, usageHints: ['b', 'a'] })).toEqual({
    recommended: ['b', 'a', 'c', 'd'],
    others: [],
  });
  // Without options the names decide; both count as chat models, so neither suits `image`.
  expect(groupAndSort(['b', 'a'], 'image')).toEqual({ recommended: [], others: ['a', 'b'] });
});
