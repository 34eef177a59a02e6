// Vectors of one dimension at one byte a number, to tell quickly which few of them can be among the best.
//
// A vector v is kept as m + s·b: m is the first vector (what all have in common need not be told apart), s a step and
// b signed bytes. So q·v is q·m + s·(q·b), off by at most |q| times the length of what the rounding lost. That gives
// every vector a lowest and a highest possible cosine, and no true hit can be missed.
import kernelBytes from './dotProducts.wat';
import { dotProduct, lengthOf } from './vectors';

const PAGES_AT_ONCE = 32; // 2 MB
const ROWS_PER_CALL = 1024;
const LARGEST_BYTE = 127;
/** More than sums in double precision can be off by */
const SLACK = 1e-9;

/** The numbers that stand beside each row */
const [ROW_ID, STEP, LENGTH, LOST, FACTS] = [0, 1, 2, 3, 4];

type Kernel = (entry: number, end: number, width: number) => void;

export interface PackedVectors {
  /** Answers the vector's place; nothing for one with numbers that cannot be compared. */
  add(rowId: number, vector: Float32Array): number | undefined;
  free(places: number[]): void;
  isEmpty(): boolean;
  /** The row ids of those among `places` that may be among the `topK` best at or above the threshold. */
  findCandidates(query: Float32Array, places: Int32Array, topK: number, threshold: number): number[];
}

let kernel: WebAssembly.Module | undefined;

export function createPackedVectors(dim: number): PackedVectors {
  // The memory holds the query, the kernel's list, and then the rows. The query is 0 in the padding of a row.
  const width = Math.ceil(dim / 16) * 16;
  const listStart = width * 2;
  const addressOf = (place: number) => listStart + ROWS_PER_CALL * 4 + place * width;
  const memory = new WebAssembly.Memory({ initial: 0 });
  kernel ??= new WebAssembly.Module(kernelBytes);
  const dotProducts = new WebAssembly.Instance(kernel, { vectors: { memory } }).exports.dotProducts as Kernel;

  let origin: Float32Array | undefined;
  let facts = new Float64Array(ROWS_PER_CALL * FACTS);
  let end = 0;
  const freePlaces: number[] = [];
  const factOf = (place: number, fact: number) => facts[place * FACTS + fact] as number;

  function newPlace(): number {
    while (memory.buffer.byteLength < addressOf(end + 1)) memory.grow(PAGES_AT_ONCE);
    if (facts.length === end * FACTS) {
      const known = facts;
      facts = new Float64Array(known.length * 2);
      facts.set(known);
    }
    return end++;
  }

  function add(rowId: number, vector: Float32Array) {
    const { length, largest } = measure(vector, origin ?? vector);
    if (!Number.isFinite(length)) return undefined;
    origin ??= vector.slice();
    const place = freePlaces.pop() ?? newPlace();
    const step = largest / LARGEST_BYTE;
    const lost = roundToBytes(vector, origin, step, new Int8Array(memory.buffer, addressOf(place), dim));
    facts.set([rowId, step, length, lost], place * FACTS);
    return place;
  }

  /** The kernel's products of the query in memory with these rows. */
  function multiply(places: Int32Array): Int32Array {
    const products = places.map(addressOf);
    for (let start = 0; start < products.length; start += ROWS_PER_CALL) {
      const part = products.subarray(start, start + ROWS_PER_CALL);
      const list = new Int32Array(memory.buffer, listStart, part.length);
      list.set(part);
      dotProducts(listStart, listStart + list.byteLength, width);
      part.set(list);
    }
    return products;
  }

  function findCandidates(query: Float32Array, places: Int32Array, topK: number, threshold: number) {
    if (!origin) return [];
    const rounded = roundQuery(query, new Int16Array(memory.buffer, 0, dim));
    const products = multiply(places);
    const [queryLength, originLength, shared] = [lengthOf(query), lengthOf(origin), dotProduct(query, origin)];
    const highest = new Float64Array(places.length);
    /** The best lowest scores so far, ascending: the first is what a candidate must be able to reach. */
    const bars = new Array<number>(Math.min(topK, places.length)).fill(threshold);
    for (let index = 0; index < places.length; index++) {
      const place = places[index] as number;
      const length = factOf(place, LENGTH);
      const lost = factOf(place, LOST);
      const scale = queryLength && length ? 1 / (queryLength * length) : 0;
      const score = (shared + factOf(place, STEP) * rounded.step * (products[index] as number)) * scale;
      const error = (queryLength * lost + rounded.lost * (length + originLength + lost)) * scale + SLACK;
      highest[index] = score + error;
      if (score - error > (bars[0] as number)) replaceLowest(bars, score - error);
    }
    const rowIds: number[] = [];
    for (let index = 0; index < places.length; index++) {
      if ((highest[index] as number) >= (bars[0] as number)) rowIds.push(factOf(places[index] as number, ROW_ID));
    }
    return rowIds;
  }

  return {
    add,
    findCandidates,
    isEmpty: () => freePlaces.length === end,
    free(places) {
      for (const place of places) freePlaces.push(place);
    },
  };
}

/** The vector's length, and its largest difference from the origin. */
function measure(vector: Float32Array, origin: Float32Array) {
  let squares = 0;
  let largest = 0;
  for (let index = 0; index < vector.length; index++) {
    const number = vector[index] as number;
    const difference = Math.abs(number - (origin[index] as number));
    squares += number * number;
    if (difference > largest) largest = difference;
  }
  return { length: Math.sqrt(squares), largest };
}

/** Answers the length of what the rounding lost. */
function roundToBytes(vector: Float32Array, origin: Float32Array, step: number, bytes: Int8Array): number {
  const perStep = step ? 1 / step : 0;
  let lost = 0;
  for (let index = 0; index < vector.length; index++) {
    const difference = (vector[index] as number) - (origin[index] as number);
    const steps = ((difference * perStep + 128.5) | 0) - 128; // several times as fast as Math.round
    bytes[index] = steps;
    const rest = difference - steps * step;
    lost += rest * rest;
  }
  return Math.sqrt(lost);
}

/** Makes the integers as large as they can be without a product passing 32 bits. */
function roundQuery(query: Float32Array, integers: Int16Array) {
  const limit = Math.min(2 ** 15 - 1, Math.floor((2 ** 31 - 1) / (LARGEST_BYTE * query.length)));
  const step = query.reduce((largest, number) => Math.max(largest, Math.abs(number)), 0) / limit;
  let lost = 0;
  for (const [index, number] of query.entries()) {
    const steps = step ? Math.round(number / step) : 0;
    integers[index] = steps;
    lost += (number - steps * step) ** 2;
  }
  return { step, lost: Math.sqrt(lost) };
}

function replaceLowest(ascending: number[], value: number) {
  let index = 0;
  for (; (ascending[index + 1] ?? Infinity) < value; index++) ascending[index] = ascending[index + 1] as number;
  ascending[index] = value;
}
