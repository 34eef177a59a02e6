import { callLLM } from './callLLM';

/**
 * A question outside any conversation: the answer's text alone. It never speaks of the tags around thoughts, so all that
 * they enclose goes, and what stands before a last one: some services leave out the first.
 */
export async function askOnce(...question: Parameters<typeof callLLM>): Promise<string> {
  const { content } = await callLLM(...question);
  return content
    .replace(/<think>.*?(<\/think>|$)/gis, '')
    .replace(/^.*<\/think>/is, '')
    .trim();
}
