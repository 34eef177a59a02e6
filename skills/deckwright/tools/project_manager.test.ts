/*
 * Runs the project_manager command as a user would and compares its output, exit status and the
 * files it leaves. `createProject` runs `init` and hands on the path that it printed, which later
 * commands and file checks build on. Refusals are tested for their exact message and for leaving
 * the disk as it was.
 */
import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { describe, expect, test } from 'vitest';
import { useSkill } from '../testing';

const { run, workFolder } = useSkill();

async function createProject(name: string, ...options: string[]): Promise<string> {
  const { stdout, status } = await run('project_manager', ['init', name, ...options]);
  expect(status).toBe(0);
  // The path is read from the output because the folder name ends in the date of creation.
  return /^\[OK\] Project initialized: (.+)$/m.exec(stdout)?.[1] as string;
}

describe('init', () => {
  test('creates a project that validate and info describe', async () => {
    const today = () => new Date().toISOString().slice(0, 10);
    const before = today();
    // The space and the capitals in ` XHS` show that a format is trimmed and matched without
    // regard to case, and the alias ends up as `xiaohongshu` in the folder name.
    const path = await createProject('季度 汇报', '--format', ' XHS', '--dir', 'decks');
    // For 2024-03-05 the path ends in 20240305. If it doesn't end in the day read before `init`,
    // the day read now is taken.
    const date = path.endsWith(before.replace(/-/g, '')) ? before : today(); // midnight may have passed meanwhile
    expect(path).toBe(join('decks', `季度 汇报_xiaohongshu_${date.replace(/-/g, '')}`));
    const readme = readFileSync(join(workFolder, path, 'README.md'), 'utf8');
    expect(readme).toMatch(
      /^# 季度 汇报\n\n- Canvas format: xiaohongshu\n- Created: \d{8}\n\n## Directories\n\n- `svg_output\/`: /,
    );
    expect(readdirSync(join(workFolder, path))).toHaveLength(8);

    const fresh = await run('project_manager', ['validate', path]);
    // A fresh project is valid but draws warnings, the empty svg_output last among them, and these
    // keep the status at 0.
    expect(fresh.stdout).toContain(
      '  - svg_output directory is empty\n\n[OK] Project structure is valid, with warnings.',
    );
    expect(fresh.status).toBe(0);
    writeFileSync(join(workFolder, path, 'svg_output/01_cover.svg'), '<svg/>');
    // An empty file is enough, since its presence is what clears the warning.
    writeFileSync(join(workFolder, path, 'design_spec.md'), '');
    const filled = await run('project_manager', ['validate', path]);
    // The `=` is the end of the ruled line, so the match proves that no error or warning list was
    // printed in between.
    expect(filled.stdout).toMatch(/=\n\n\[OK\] Project structure is complete\.\n$/);

    const info = await run('project_manager', ['info', path]);
    expect(info.stdout).toContain('Project info: 季度 汇报\n');
    // Source materials reads Yes although nothing was imported and the count is 0.
    expect(info.stdout).toContain('SVG files: 1\nDesign spec: Yes\nSource materials: Yes\nSource count: 0\n');
    expect(info.stdout).toContain(`Canvas format: XHS\nCreated: ${date}\n`);

    rmSync(join(workFolder, path, 'README.md'));
    const broken = await run('project_manager', ['validate', path]);
    expect(broken.stdout).toContain('[ERROR]\n  - Missing required file: README.md\n');
    expect(broken.status).toBe(1);
  });

  test('refuses a second project of one name and leaves the first untouched', async () => {
    // A trailing `--format` without a value is passed over, so the default format applies and the
    // second `init` arrives at the same folder.
    const path = await createProject('Twice', '--format');
    // Overwritten with a text that `init` would not write, so that any rewriting of the file would
    // show.
    writeFileSync(join(workFolder, path, 'README.md'), 'mine');
    const second = await run('project_manager', ['init', 'Twice']);
    expect(second).toMatchObject({
      status: 1,
      stdout: `[ERROR] Project directory already exists: ${path}\n`,
      stderr: '',
    });
    expect(readFileSync(join(workFolder, path, 'README.md'), 'utf8')).toBe('mine');
  });

  test.each([
    {
      why: 'an unknown format',
      args: ['Deck', '--format', 'ppt'],
      line: 'Unsupported canvas format: ppt (available: ppt169, ppt43, wechat, xiaohongshu, moments, story, banner, a4)',
    },
    {
      why: 'a name that leads to another folder',
      args: ['../Deck'],
      line: 'Project name must not contain "/" or "\\": ../Deck',
    },
    { why: 'an empty name', args: [''], line: 'Project name is required' },
  ])('refuses $why and creates nothing', async ({ args, line }) => {
    // The target folder is one that doesn't exist yet, so its absence afterwards proves that the
    // arguments were checked before anything was created.
    const { status, stdout } = await run('project_manager', ['init', ...args, '--dir', 'refused']);
    expect({ status, stdout }).toEqual({ status: 1, stdout: `[ERROR] ${line}\n` });
    expect(existsSync(join(workFolder, 'refused'))).toBe(false);
  });
});

// `toString` stands for names that every plain object inherits; it has to be as unknown as any
// other word.
test.each([
  {
    args: [],
    stdout: 'Usage: node project_manager.cjs <command> [args]\nCommands: init, import-sources, validate, info\n',
  },
  { args: ['toString'], stdout: '[ERROR] Unknown command: toString\n' },
  { args: ['info'], stdout: '[ERROR] Project path required\n' },
])('answers the wrong command line $args', async ({ args, stdout }) => {
  expect(await run('project_manager', args)).toEqual({ status: 1, stdout, stderr: '' });
});
