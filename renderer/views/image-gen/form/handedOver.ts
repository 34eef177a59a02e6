/*
 * Moves what another page left behind into the image form, in two passes. The address and the
 * session storage come first and the hand-off second, so that the hand-off wins where both bring a
 * value.
 */
import type { LocationQuery } from 'vue-router';
import { useHandoffStore } from '#shell/stores/handoff';
import { useImageGenFormStore } from '../stores/imageGenForm';

const REFERENCES_KEY = 'imageGen:refImages';

function takeStoredReferences(): string[] | undefined {
  try {
    // A missing key becomes an empty text, which `JSON.parse` refuses, so it ends in the catch
    // just like broken JSON.
    const stored: unknown = JSON.parse(sessionStorage.getItem(REFERENCES_KEY) ?? '');
    if (!Array.isArray(stored)) return undefined;
    // Removed once read, so that a later opening does not bring the same pictures again.
    sessionStorage.removeItem(REFERENCES_KEY);
    return stored.filter((each) => typeof each === 'string');
  } catch {
    return undefined;
  }
}

/** Fills the form of "AI 生图" with what another page sent along: in the address, and then as a hand-off. */
export function takeHandedOver(query: LocationQuery) {
  const { fill } = useImageGenFormStore();
  fill({
    prompt: typeof query.prompt === 'string' ? query.prompt : undefined,
    refImages: query.hasRefImages ? takeStoredReferences() : undefined,
  });
  const { presetPrompt, prompt, presetSize, refImages } = useHandoffStore().consume('imageGen') ?? {};
  fill({ prompt: presetPrompt || prompt, size: presetSize, refImages: refImages?.length ? refImages : undefined });
}
