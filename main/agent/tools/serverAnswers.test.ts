/*
 * Feeds answers of an MCP server to `toReadableAnswer` and compares what a model would get of
 * them. The first test follows binary parts into the folder, where each becomes a file, and checks
 * the path and Markdown that replace its bytes. The second needs no files: it runs a table of
 * answers in which the text parts do or do not already say what the structured content holds.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { PICTURE } from '#main/testing/imageService';
import { useTemporaryUserData } from '#main/testing/userData';
import { toReadableAnswer } from './serverAnswers';

const folder = useTemporaryUserData();
const text = (value: string) => ({ type: 'text', text: value });

test('binary parts become files that are named after what they hold', async () => {
  // The part claims JPEG, yet its file has to end in `png`: the bytes are asked first, and the
  // MIME type counts only when they tell nothing.
  const picture = { type: 'image', data: PICTURE.toString('base64'), mimeType: 'image/jpeg', annotations: {} };
  const resource = (blob: string, mimeType: string) => ({
    type: 'resource',
    resource: { uri: 'a://b', mimeType, blob },
  });
  // `%PDF-1` outweighs its audio type, the CSV type is read up to its semicolon, and an unknown
  // type ends as `bin`, so that its slashes never get into a path. The web address has a colon,
  // which base64 hasn't, and stays as it is.
  const content = [
    text('早'),
    picture,
    { type: 'audio', data: btoa('%PDF-1'), mimeType: 'audio/mpeg' },
    resource(btoa('a,b'), 'text/csv; charset=utf-8'),
    resource(btoa('MZ'), 'application/../../exe'),
    { type: 'image', data: 'https://a.b/c.png', mimeType: 'image/png' },
  ];
  const before = readdirSync(folder);
  const answer = await toReadableAnswer({ content, structuredContent: { shots: [picture.data] } }, '截.图', folder);
  // The sent form of the tool's name supplies the underscores and the first eight characters, a
  // random UUID the last eight.
  const saved = (extension: string) => ({
    path: expect.stringMatching(new RegExp(`/____\\w{8}-\\w{8}\\.${extension}$`)),
  });
  const png = { ...saved('png'), markdown: expect.stringMatching(/^!\[截\.图\]\(local-file:.+\.png\)$/) };
  // Files were written, so the answer is an `AnswerWithFiles`; its `toJSON` gives the plain record
  // to compare.
  const read = JSON.parse(JSON.stringify(answer));
  expect(read).toEqual({
    content: [
      text('早'),
      { ...picture, data: png },
      { ...content[2], data: saved('pdf') },
      { type: 'resource', resource: { uri: 'a://b', mimeType: 'text/csv; charset=utf-8', blob: saved('csv') } },
      { type: 'resource', resource: { uri: 'a://b', mimeType: 'application/../../exe', blob: saved('bin') } },
      content[5],
    ],
    structuredContent: { shots: [png] },
  });
  expect(readFileSync(read.content[1].data.path)).toEqual(PICTURE);
  expect(readFileSync(read.content[3].resource.blob.path, 'utf8')).toBe('a,b');
  // Four files for five places: the picture in the structured content has the same bytes as the
  // part and shares its file.
  expect(readdirSync(folder)).toHaveLength(before.length + 4);
});

// Only `content` and `result` count as mere wrappings. That is why 33 under `temperature` is kept
// although the text says 33, and why a list of two is not said by one part.
test.each([
  { why: 'the same record as JSON', texts: ['{ "a": 1, "b": [2] }'], structured: { b: [2], a: 1 }, isSaid: true },
  { why: 'a wrapped text', texts: ['好'], structured: { content: '好' }, isSaid: true },
  {
    why: 'a wrapped list, each in a part',
    texts: ['a', '{"b":1}'],
    structured: { result: ['a', { b: 1 }] },
    isSaid: true,
  },
  { why: 'a summary', texts: ['2 found'], structured: { found: ['a', 'b'] }, isSaid: false },
  { why: 'a value without its name', texts: ['33'], structured: { temperature: 33 }, isSaid: false },
  { why: 'a part of a list', texts: ['a'], structured: { result: ['a', 'a'] }, isSaid: false },
])('structured content beside $why', async ({ texts, structured, isSaid }) => {
  const answer = { content: texts.map(text), structuredContent: structured, isError: false };
  const { structuredContent, ...rest } = answer;
  // Only `structuredContent` goes; other members, such as `isError`, have to survive.
  expect(await toReadableAnswer(answer, 't', folder)).toEqual(isSaid ? rest : answer);
});
