/*
 * Implements System with two programs of macOS: osascript runs JavaScript for the dialogs, and
 * open does the opening and revealing. Each script gets its request as one JSON argument, and the
 * file dialog prints its paths as JSON. Programs whose result matters are run to their end, while
 * the error alert is handed over.
 */
import { handOver, runProgram } from './programs';
import type { DialogRequest, System } from './system';

// Texts reach the scripts as an argument and are never part of them.
const CHOOSE_PATHS = `function run([text]) {
  const request = JSON.parse(text);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  const options = { withPrompt: request.title, defaultLocation: Path(request.folder) };
  const extensions = request.filters.flatMap((filter) => filter.extensions);
  try {
    if (request.kind === 'save') {
      return JSON.stringify([app.chooseFileName({ ...options, defaultName: request.name }).toString()]);
    }
    options.multipleSelectionsAllowed = request.allowsSeveral;
    if (request.kind === 'file' && extensions.length && !extensions.includes('*')) options.ofType = extensions;
    const chosen = request.kind === 'folder' ? app.chooseFolder(options) : app.chooseFile(options);
    return JSON.stringify([].concat(chosen).map(String));
  } catch (error) {
    if (error.errorNumber === -128) return '[]';
    throw error;
  }
}`;

const SHOW_ERROR = `function run([text]) {
  const message = JSON.parse(text);
  const app = Application.currentApplication();
  app.includeStandardAdditions = true;
  app.activate();
  app.displayAlert(message.title, { message: message.text, as: 'critical' });
}`;

/**
 * osascript passes what follows the script to its run function as an array, hence run([text]).
 * JSON of an object begins with a brace, so it cannot be taken for an option.
 */
const callOf = (script: string, data: object) => ['-l', 'JavaScript', '-e', script, JSON.stringify(data)];

async function choosePaths(request: DialogRequest): Promise<string[]> {
  const { code, stdout, stderr } = await runProgram('osascript', callOf(CHOOSE_PATHS, request));
  // Cancelling does not come here: the script catches error -128 and prints an empty list, with
  // code 0.
  if (code !== 0) throw new Error(`无法显示文件对话框：${stderr.trim()}`);
  return JSON.parse(stdout) as string[];
}

async function open(...args: string[]): Promise<string> {
  const { code, stderr } = await runProgram('open', args);
  return code === 0 ? '' : stderr.trim() || '打开失败';
}

export const macos: System = {
  choosePaths,
  async showError(title, text) {
    // The alert may stand for as long as the user likes. After 1.5 seconds it counts as shown, and
    // being detached it outlives this process.
    await handOver('osascript', callOf(SHOW_ERROR, { title, text }));
  },
  open: (target) => open(target),
  async reveal(path) {
    // -R shows the file in the Finder instead of opening it.
    const problem = await open('-R', path);
    if (problem) throw new Error(problem);
  },
};
