// Writes the frame of a ZIP file around contents that are ready: nothing here reads, sums or deflates.
import type { Bytes } from './chunks';
import type { WriteAt } from './insideThread';

/** What the headers tell of an entry */
export interface EntryFacts {
  name: string;
  size: number;
  crc32: number;
  isDeflated: boolean;
  modified: Date;
  isExecutable: boolean;
}

interface PlacedEntry extends EntryFacts {
  start: number;
  packedSize: number;
}

/**
 * From here on a size or place stands in a long field. The short ones reach a little further, which leaves room for a
 * file that grows when it is deflated.
 */
const LONG = 4e9;
const [IN_LONG_FIELD, MANY_ENTRIES] = [0xffffffff, 0xffff];
/** The version of the format that brought the long fields */
const ZIP64 = 45;
const [UTF8_NAME, MADE_ON_UNIX] = [1 << 11, 3 << 8];

/** Numbers one behind the other: each group begins with the length of its numbers in bytes. */
function fields(...groups: [length: number, ...values: number[]][]): Buffer {
  const buffer = Buffer.alloc(groups.reduce((sum, [length, ...values]) => sum + length * values.length, 0));
  let offset = 0;
  for (const [length, ...values] of groups) {
    for (const value of values) {
      if (length === 8) buffer.writeBigUInt64LE(BigInt(value), offset);
      else buffer.writeUIntLE(value, offset, length);
      offset += length;
    }
  }
  return buffer;
}

/** The header before an entry's content, or the one in the directory, which says a little more. */
function headerOf(entry: PlacedEntry, isInDirectory: boolean): Buffer {
  const { size, packedSize, start, modified } = entry;
  const name = Buffer.from(entry.name);
  const isLong = size >= LONG || (isInDirectory && start >= LONG);
  const short = (value: number) => (isLong ? IN_LONG_FIELD : value);
  const long = isInDirectory ? [size, packedSize, start] : [size, packedSize];
  const seconds = Math.floor(modified.getTime() / 1000);
  const isBefore2038 = seconds === (seconds | 0); // later dates have only the old form, without zone and odd seconds
  const extra = Buffer.concat([
    isBefore2038 ? fields([2, 0x5455, 5], [1, 1], [4, seconds >>> 0]) : Buffer.of(),
    isLong ? fields([2, 1, 8 * long.length], [8, ...long]) : Buffer.of(),
  ]);
  const year = Math.min(Math.max(modified.getFullYear(), 1980), 2107);
  const time = (modified.getHours() << 11) | (modified.getMinutes() << 5) | (modified.getSeconds() >> 1);
  const date = ((year - 1980) << 9) | ((modified.getMonth() + 1) << 5) | modified.getDate();
  const common = fields(
    [2, isLong ? ZIP64 : 20, UTF8_NAME, entry.isDeflated ? 8 : 0, time, date],
    [4, entry.crc32, short(packedSize), short(size)],
    [2, name.length, extra.length],
  );
  if (!isInDirectory) return Buffer.concat([fields([4, 0x04034b50]), common, name, extra]);
  const madeBy = fields([4, 0x02014b50], [2, MADE_ON_UNIX | ZIP64]);
  const place = fields([2, 0, 0, 0, 0, entry.isExecutable ? 0o100755 : 0o100644], [4, short(start)]);
  return Buffer.concat([madeBy, common, place, name, extra]);
}

function endOf(entries: number, start: number, size: number): Buffer {
  const end = (count: number, short: [size: number, start: number]) =>
    fields([4, 0x06054b50], [2, 0, 0, count, count], [4, ...short], [2, 0]);
  if (entries < MANY_ENTRIES && start + size < LONG) return end(entries, [size, start]);
  const longEnd = fields([4, 0x06064b50], [8, 44], [2, ZIP64, ZIP64], [4, 0, 0], [8, entries, entries, size, start]);
  const whereItStands = fields([4, 0x07064b50, 0], [8, start + size], [4, 1]);
  return Buffer.concat([longEnd, whereItStands, end(MANY_ENTRIES, [IN_LONG_FIELD, IN_LONG_FIELD])]);
}

export function createZip(write: WriteAt) {
  const directory: Buffer[] = [];
  let length = 0;

  function append(bytes: Uint8Array) {
    write(bytes, length);
    length += bytes.length;
  }

  return {
    /** `place` is the one in the directory, which need not be that in the file. */
    add(facts: EntryFacts, content: Buffer, place = directory.length): void {
      const entry = { ...facts, start: length, packedSize: content.length };
      append(Buffer.concat([headerOf(entry, false), content]));
      directory.splice(place, 0, headerOf(entry, true));
    },
    /** Takes its place only when its content is complete. After a failure the next entry comes there. */
    async addLong(facts: EntryFacts, content: Bytes): Promise<void> {
      const entry = { ...facts, start: length, packedSize: 0 };
      const contentStart = length + headerOf(entry, false).length;
      let end = contentStart;
      for await (const bytes of content) {
        write(bytes, end);
        end += bytes.length;
      }
      entry.packedSize = end - contentStart;
      write(headerOf(entry, false), entry.start);
      length = end;
      directory.push(headerOf(entry, true));
    },
    /** Answers the archive's length. What a failed entry has left may reach beyond. */
    end(): number {
      const start = length;
      append(Buffer.concat(directory));
      append(endOf(directory.length, start, length - start));
      return length;
    },
  };
}
