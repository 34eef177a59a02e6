import type { ChosenModel } from '#shell/models/chosenModel';
import type { EngineServices } from './executor';
import { extractJson } from './extractJson';

/**
 * Asks a text model for a list in JSON. Models name it as they like, so the first list in the answer counts.
 * `isStructured` tells an object without a list from an answer that is a bare word or number.
 */
export async function askForList(services: EngineServices, model: ChosenModel, system: string, user: string) {
  const reply = await services.callModel(
    model,
    [
      { role: 'system', content: system },
      { role: 'user', content: user },
    ],
    { notifyStream: false, response_format: { type: 'json_object' } },
  );
  const answer = extractJson(reply);
  const isStructured = typeof answer === 'object' && answer !== null;
  const list: unknown[] = [answer, ...(isStructured ? Object.values(answer) : [])].find(Array.isArray) ?? [];
  return { list, isStructured };
}
