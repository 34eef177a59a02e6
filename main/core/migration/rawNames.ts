// File names that are no UTF-8, as archives from other systems leave them. In our texts each of their high bytes stands
// as a lone surrogate, which no real name holds, and turns back into that byte where a path goes to the system.
import { isUtf8 } from 'node:buffer';

const BYTE_BASE = 0xdc00;
const ESCAPED_BYTE = /([\udc80-\udcff])/u;

export function decodeName(name: Buffer): string {
  if (isUtf8(name)) return name.toString();
  return String.fromCharCode(...Array.from(name, (byte) => (byte < 0x80 ? byte : BYTE_BASE + byte)));
}

export function rawPath(path: string): string | Buffer {
  const pieces = path.split(ESCAPED_BYTE);
  if (pieces.length === 1) return path;
  return Buffer.concat(
    pieces.map((piece, index) => (index % 2 ? Buffer.of(piece.charCodeAt(0) - BYTE_BASE) : Buffer.from(piece))),
  );
}
