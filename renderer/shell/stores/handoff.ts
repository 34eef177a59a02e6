import { defineStore } from 'pinia';

/** What a page leaves for the page that the user is sent to next */
export interface HandoffPayloads {
  imageGen: { prompt?: string; presetPrompt?: string; presetSize?: string; refImages?: string[] };
  batchGen: { prompt: string };
  canvasOrchestrate: { description: string };
  imageToolkit: { paths: string[] };
}

export const useHandoffStore = defineStore('handoff', () => {
  const pending = new Map<keyof HandoffPayloads, HandoffPayloads[keyof HandoffPayloads]>();

  function set<Target extends keyof HandoffPayloads>(target: Target, payload: HandoffPayloads[Target]) {
    pending.set(target, payload);
  }

  function peek<Target extends keyof HandoffPayloads>(target: Target) {
    return (pending.get(target) as HandoffPayloads[Target] | undefined) ?? null;
  }

  /** The payload is there once. */
  function consume<Target extends keyof HandoffPayloads>(target: Target) {
    const payload = peek(target);
    pending.delete(target);
    return payload;
  }

  return { set, peek, consume };
});
