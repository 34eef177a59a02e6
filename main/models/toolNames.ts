import { createHash } from 'node:crypto';

const LONGEST_NAME = 64;
const CHECKSUM_LENGTH = 8;

/**
 * The name that model services get for a tool: one that they refuse fails the whole request. It follows from the tool's
 * own name alone, so that it is the same in every request.
 */
export function toSentToolName(name = ''): string {
  if (/^[\w-]+$/.test(name) && name.length <= LONGEST_NAME) return name;
  const checksum = createHash('sha256').update(name).digest('hex').slice(0, CHECKSUM_LENGTH);
  return `${name.replace(/[^\w-]/g, '_').slice(0, LONGEST_NAME - CHECKSUM_LENGTH - 1)}_${checksum}`;
}
