// Takes the pieces of one answer as they arrive, then null; gives the parsed answer, or fails as the parser does.
import { parentPort } from 'node:worker_threads';
import { parseAnswer } from './parseAnswer';

const chunks: Uint8Array[] = [];

parentPort?.on('message', (chunk: Uint8Array | null) => {
  if (chunk) return void chunks.push(chunk);
  const { answer, pictures } = parseAnswer(chunks);
  // Small buffers share their memory with others, and can only be copied.
  const ownMemory = pictures.filter(({ bytes }) => bytes.length > Buffer.poolSize);
  parentPort?.postMessage(
    answer,
    ownMemory.map(({ bytes }) => bytes.buffer as ArrayBuffer),
  );
});
