import { callLLM } from './callLLM';

/** A question outside any conversation: the answer's text, without what the model thought aloud before it. */
export async function askOnce(...question: Parameters<typeof callLLM>): Promise<string> {
  const { content } = await callLLM(...question);
  return withoutThoughts(content);
}

export function withoutThoughts(content: string): string {
  return content
    .replace(/<think>.*?<\/think>/gis, '')
    .replace(/^.*<\/think>/is, '') // some leave out where it begins
    .replace(/<think>.*$/is, '')
    .trim();
}
