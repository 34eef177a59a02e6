// Embeddings: hashed words and pairs of characters, so that texts which share words are near each other.
import type { Call, Routes } from '../http/call';
import { type Check, isNumber, isText, listOf, optional } from '../http/fields';
import { chargeHold } from '../wallet';
import { countTokens, findModel, holdCost, releaseWhenClosed, requireRight } from './gateway';
import { accountOf } from './signIn';

const LENGTHS: Record<string, number> = { 'bge-m3': 384 };
const STANDARD_LENGTH = 256;

function hashOf(text: string): number {
  let hash = 2_166_136_261;
  for (let index = 0; index < text.length; index++) hash = Math.imul(hash ^ text.charCodeAt(index), 16_777_619);
  // `>>> 0` makes the result non-negative, which `embed` needs for a valid place in the vector.
  return (hash ^ (hash >>> 15)) >>> 0;
}

function embed(text: string, length: number): number[] {
  const vector = new Array<number>(length).fill(0);
  const add = (feature: string, weight: number) => {
    const hash = hashOf(feature);
    const place = hash % length;
    // One bit of the hash picks the sign, so features that share a place may cancel out instead of
    // always adding up.
    vector[place] = (vector[place] ?? 0) + (hash & 0x10000 ? weight : -weight);
  };
  // A text without letters or digits counts as one word, so "?!" still leaves a mark.
  const words = text.toLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [text];
  for (const word of words) {
    add(word, 1);
    // "chat" adds "ch", "ha" and "at". Chinese is written without spaces, so a whole phrase is one
    // word and its pairs carry most of the likeness.
    for (let index = 0; index + 1 < word.length; index++) add(word.slice(index, index + 2), 0.7);
  }
  // Scales the vector to length 1, so that a dot product compares directions only. `|| 1` avoids
  // dividing by zero when all features cancel out.
  const size = Math.hypot(...vector) || 1;
  return vector.map((value) => Math.round((value / size) * 1e6) / 1e6);
}

const isTextOrTexts: Check<string | string[]> = (value): value is string | string[] =>
  isText(value) || listOf(isText)(value);

function answerEmbeddings(call: Call): object {
  const account = accountOf(call);
  const fields = call.fields({ model: isText, input: isTextOrTexts, cloud_model_id: optional(isNumber) });
  requireRight(account, 'allow_knowledge_base');
  const model = findModel(call.state, fields, ['embedding']);
  // A single text becomes a list of one, so both forms share the code below.
  const texts = [fields.input].flat();
  const inputTokens = texts.reduce((sum, text) => sum + countTokens(text), 0);
  const hold = holdCost(call.state, account, model, { inputTokens });
  releaseWhenClosed(call, account, hold);
  const length = LENGTHS[model.model_id] ?? STANDARD_LENGTH;
  const data = texts.map((text, index) => ({ object: 'embedding', index, embedding: embed(text, length) }));
  chargeHold(account, hold, `embedding ${model.name}`);
  const usage = { prompt_tokens: inputTokens, total_tokens: inputTokens };
  return { object: 'list', model: model.model_id, data, usage };
}

export const embeddingRoutes: Routes = { 'POST /api/gateway/embeddings': answerEmbeddings };
