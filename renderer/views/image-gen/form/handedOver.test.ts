/*
 * Checks which source wins when the address, the session storage and a hand-off all bring
 * something for the image form, and how the form limits what it takes.
 */
import { createPinia, setActivePinia } from 'pinia';
import { beforeEach, expect, test, vi } from 'vitest';
import { useHandoffStore } from '#shell/stores/handoff';
import { useImageGenFormStore } from '../stores/imageGenForm';
import { takeHandedOver } from './handedOver';

/**
 * Shared by both tests: the first empties it, so the second finds no stored references although
 * its address announces some.
 */
const stored = new Map<string, string>();
vi.stubGlobal('sessionStorage', {
  getItem: (key: string) => stored.get(key) ?? null,
  removeItem: (key: string) => stored.delete(key),
});
beforeEach(() => void setActivePinia(createPinia()));

test('a hand-off wins over the address, and leaves alone what it does not bring', () => {
  stored.set('imageGen:refImages', '["stored"]');
  // An empty `refImages` counts as nothing brought, so the stored picture stays.
  useHandoffStore().set('imageGen', { prompt: 'plain', presetPrompt: 'preset', refImages: [] });
  takeHandedOver({ prompt: 'query', hasRefImages: '1' });
  expect(useImageGenFormStore().toJob()).toMatchObject({ prompt: 'preset', size: '1:1', refImages: ['stored'] });
  expect(stored.size).toBe(0);
});

test('at most ten references are taken, and with them no quality is asked for', () => {
  const form = useImageGenFormStore();
  form.selectedQuality = 'high';
  // Twelve letters go in and the first ten come out.
  useHandoffStore().set('imageGen', { presetSize: '3:4', refImages: [...'abcdefghijkl'] });
  takeHandedOver({ prompt: 'query', hasRefImages: '1' });
  expect(form.toJob()).toMatchObject({ prompt: 'query', size: '3:4', refImages: [...'abcdefghij'], quality: 'auto' });
});
