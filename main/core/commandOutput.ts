/**
 * The text of what a command has printed. Chinese Windows writes GBK, many of its programs UTF-8, and one command line
 * may run both.
 */
export function decodeOutput(bytes: Buffer, platform = process.platform): string {
  if (platform !== 'win32') return bytes.toString();
  return readUtf8(bytes) ?? linesOf(bytes).map(readLine).join('');
}

/** Nothing for bytes that are no UTF-8. A last character that a limit has cut is left out. */
function readUtf8(bytes: Buffer): string | undefined {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: true });
  } catch {
    return undefined;
  }
}

function linesOf(bytes: Buffer): Buffer[] {
  const lines = bytes.toString('latin1').split(/(?<=\n)/);
  return lines.map((line) => Buffer.from(line, 'latin1'));
}

/** A word in GBK may pass for UTF-8 ("目录" reads "Ŀ¼"), but hardly with characters of three bytes. */
function readLine(line: Buffer): string {
  const text = readUtf8(line) ?? '';
  return /[\u0800-\uffff]/.test(text) ? text : new TextDecoder('gb18030').decode(line);
}
