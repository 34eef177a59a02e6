// Vectors as numbers, and as the store holds them: single precision, little-endian like every system we run on.

export function embeddingToBuffer(embedding: Float32Array): Buffer {
  return Buffer.from(embedding.buffer, embedding.byteOffset, embedding.byteLength);
}

/** Shares the blob's memory where its alignment allows that. */
export function bufferToEmbedding(blob: Uint8Array): Float32Array {
  const { buffer, byteOffset, length } = blob.byteOffset % 4 ? new Uint8Array(blob) : blob;
  return new Float32Array(buffer, byteOffset, Math.floor(length / 4));
}

export function dotProduct(a: Float32Array, b: Float32Array): number {
  let sum = 0;
  for (let index = 0; index < a.length; index++) sum += (a[index] as number) * (b[index] as number);
  return sum;
}

export function lengthOf(vector: Float32Array): number {
  return Math.sqrt(dotProduct(vector, vector));
}

export function cosineSimilarity(a: Float32Array, b: Float32Array): number {
  if (a.length !== b.length) return 0;
  const lengths = lengthOf(a) * lengthOf(b);
  return lengths ? dotProduct(a, b) / lengths : 0;
}
