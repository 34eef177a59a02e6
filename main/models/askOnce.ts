import { withoutThoughts } from '#common/thoughts';
import { callLLM } from './callLLM';

/** A question outside any conversation: the answer's text, without what the model thought aloud before it. */
export async function askOnce(...question: Parameters<typeof callLLM>): Promise<string> {
  const { content } = await callLLM(...question);
  return withoutThoughts(content).trim();
}
