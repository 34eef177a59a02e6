import { basename } from 'node:path';

/** Prints a line of a tool's progress, unless the tool was told to be quiet. */
export type Report = (line: string) => void;

/** The command that started the running tool, as its usage line shows it. */
export function startCommand(): string {
  return `node ${basename(process.argv[1] ?? '')}`;
}

export function messageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** The date in UTC as YYYYMMDD. */
export function utcDate(time: Date): string {
  return time.toISOString().slice(0, 10).replace(/-/g, '');
}

/** Runs a tool with its arguments; what it answers becomes the exit status, and what it throws a line without a trace. */
export async function runMain(main: (args: string[]) => number | Promise<number>): Promise<void> {
  // process.exit() would cut long output that still waits in a pipe
  try {
    process.exitCode = await main(process.argv.slice(2));
  } catch (error) {
    console.error(messageOf(error));
    process.exitCode = 1;
  }
}

interface AcceptedOptions<Flag extends string, Value extends string> {
  /** Each accepted word, with the name of the flag that it sets. */
  flags: Record<string, Flag>;
  /** Each accepted word that takes the next argument, with the name under which that is found. */
  values: Record<string, Value>;
}

/** Reads options that may stand anywhere on the line; the first argument that is none of them is the operand. */
export function readArguments<Flag extends string, Value extends string>(
  args: string[],
  accepted: AcceptedOptions<Flag, Value>,
) {
  const flagNames = new Map(Object.entries(accepted.flags));
  const valueNames = new Map(Object.entries(accepted.values));
  const flags = new Set<Flag>();
  const values: Partial<Record<Value, string>> = {};
  let operand: string | undefined;
  for (let index = 0; index < args.length; index += 1) {
    const word = args[index] as string;
    const flag = flagNames.get(word);
    const value = valueNames.get(word);
    if (flag) flags.add(flag);
    else if (value) {
      index += 1;
      values[value] = args[index] ?? values[value];
    } else operand ??= word;
  }
  return { operand, flags, values };
}
