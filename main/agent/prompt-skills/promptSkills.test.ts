/*
 * Exercises prompt skills from end to end: listing, creating, toggling, deleting, copying the
 * shipped ones, installing from archives and searching the markets. The tests work on real folders
 * below a temporary data directory, and the skills folder is emptied before each of them.
 * Downloads come from a local HTTP server that looks up its replies in a shared map, which a test
 * fills before it makes a request. That map is not cleared in between, so tests use paths of their
 * own or overwrite an entry on purpose.
 */
import { mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { buffer } from 'node:stream/consumers';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { ZipFile } from 'yazl';
import { compareVersions } from '#common/numbers';
import { createBot, getBot } from '#main/records/bots';
import { startServer, type TestServer } from '#main/testing/httpServer';
import { useTemporaryUserData } from '#main/testing/userData';
import {
  copyBundledSkills,
  createPromptSkillFromContent,
  deletePromptSkill,
  getPromptSkillByName,
  getPromptSkillContent,
  getSkillsDir,
  listPromptSkills,
  togglePromptSkill,
} from './promptSkills';
import { installSkillFromUrl } from './skillInstaller';
import { searchMarketSkills } from './skillMarket';
import { parseFrontmatter } from './skillText';

const userData = useTemporaryUserData();
vi.spyOn(console, 'log').mockImplementation(() => {});
/**
 * Kept in a variable because one test checks what was reported.
 */
const complain = vi.spyOn(console, 'error').mockImplementation(() => {});

const skillText = (name: string, body = '') => `---\nname: ${name}\ndescription: d\n---\n${body}`;
function put(path: string, text: string) {
  mkdirSync(dirname(path), { recursive: true });
  writeFileSync(path, text);
}

let skillsDir: string;
// The first call also waits for the shipped skills to be copied, and the loop then removes them.
// Later calls reuse that finished copy, so the folder stays empty. Removing _meta.json as well
// makes each test start without known ids or states.
beforeEach(async () => {
  skillsDir = await getSkillsDir();
  for (const name of readdirSync(skillsDir)) rmSync(join(skillsDir, name), { recursive: true });
});

// The first text has a folded description: its lines are joined by a space, and the blank line
// after them ends it. The second has spaces after the dashes, CRLF line ends and a quoted version.
// In the last, a line break before the dashes means there is no front matter at all.
test.each([
  ['---\nname: pdf-tools\ndescription: >\n\n  two\n  lines\n\n  not this\n---\n', 'pdf-tools', 'two lines', ''],
  ["---  \r\nname: a\r\nversion: '2.0'\r\n---\r\n", 'a', '', '2.0'],
  ['---\nname:\ndescription: x\n---', 'description: x', 'x', ''],
  ['\n---\nname: a\n---', '', '', ''],
])('the front matter of %j is read', (text, name, description, version) => {
  expect(parseFrontmatter(text)).toEqual({ name, description, version });
});

test('versions are compared by number', () => {
  // As text 1.10.0 would sort before 1.2.0, but 10 is more than 2. The missing third part of 1.2
  // counts as zero, and x ranks below a real version. Math.sign is there because the size of the
  // result does not matter.
  expect(['1.10.0', '1.2', 'x'].map((version) => Math.sign(compareVersions(version, '1.2.0')))).toEqual([1, 0, -1]);
});

test('folders with instructions are skills, and keep their id and state', async () => {
  put(join(skillsDir, 'named', 'SKILL.md'), skillText('PDF-Tools'));
  put(join(skillsDir, 'bare', 'SKILL.md'), 'no front matter');
  put(join(skillsDir, '_drafts', 'SKILL.md'), skillText('draft'));
  put(join(skillsDir, 'empty', 'other.md'), '');
  // Looking for SKILL.md below a plain file fails as well, and is passed over without a report.
  put(join(skillsDir, 'file.md'), '');
  // A folder in the place of SKILL.md makes reading fail with something other than a missing file,
  // so this one is reported and left out.
  mkdirSync(join(skillsDir, 'unreadable', 'SKILL.md'), { recursive: true });
  // Text that is no record counts as an empty one and gets replaced, so a damaged file does not
  // stop the listing.
  put(join(skillsDir, '_meta.json'), 'broken');

  // Toggling changes entries that exist and adds none, which is why the skill is still enabled in
  // the first listing.
  await togglePromptSkill('named', false); // nothing is known about it yet
  const listed = await listPromptSkills();
  // Seven entries lie in the folder, but just named and bare have a readable SKILL.md and no
  // leading underscore.
  expect(listed).toHaveLength(2);
  expect(listed).toContainEqual({
    id: expect.any(String),
    name: 'PDF-Tools',
    description: 'd',
    dirName: 'named',
    enabled: true,
  });
  // Without front matter the folder name serves as the name.
  expect(listed).toContainEqual(expect.objectContaining({ name: 'bare', description: '' }));
  expect(complain).toHaveBeenCalledWith('Skill unreadable cannot be read:', expect.anything());

  expect(await getPromptSkillByName('pdf-tools')).toEqual({
    dirName: 'named',
    content: skillText('PDF-Tools'),
    skillDir: join(skillsDir, 'named'),
  });
  await togglePromptSkill('named', false);
  expect(await getPromptSkillByName('named')).toBeUndefined();
  // The first listing stored the ids in _meta.json, and the toggle changed nothing but the state.
  expect((await listPromptSkills()).map(({ id }) => id)).toEqual(listed.map(({ id }) => id));
});

test('a new skill gets a folder of its own, and a deleted one leaves the agents', async () => {
  const first = await createPromptSkillFromContent('My Skill!', 'Does\nthings', 'Do it.');
  expect(first).toMatchObject({ name: 'My Skill!', dirName: 'my-skill-', enabled: true });
  expect(await getPromptSkillContent('my-skill-')).toBe(
    '---\nname: My Skill!\ndescription: Does things\n---\n\nDo it.',
  );
  // This name leads to my-skill- too, which is taken, so the number 2 is appended. The content
  // brings its own front matter and is stored as it is, without a second header.
  const second = await createPromptSkillFromContent('my skill?', '', skillText('own'));
  expect(second.dirName).toBe('my-skill--2');
  expect(await getPromptSkillContent(second.dirName)).toBe(skillText('own'));
  // None of these characters can go into a folder name, which leaves the fallback skill.
  expect((await createPromptSkillFromContent('写作助手', '', '')).dirName).toBe('skill');

  const agent = createBot({ name: 'agent', prompt_skill_dirs: ['my-skill-', 'my-skill--2'] });
  await deletePromptSkill('my-skill-');
  expect(getBot(agent.id)?.prompt_skill_dirs).toEqual(['my-skill--2']);
  // None of these is one plain path segment, so the calls return before they touch the disk.
  // Otherwise .. would stand for the data directory, and the empty name for the whole skills
  // folder.
  for (const name of ['..', '.', '', 'a/b']) {
    await deletePromptSkill(name);
    expect(await getPromptSkillContent(name)).toBe('');
  }
  expect((await listPromptSkills()).map(({ dirName }) => dirName).sort()).toEqual(['my-skill--2', 'skill']);
});

test('shipped skills are copied when they are missing or newer, and of an unflushed one only what a power cut took', async () => {
  const shipped = join(userData, 'shipped');
  const versioned = (version: string) => `---\nname: x\nversion: ${version}\n---`;
  // Against 1.10.0, new is not installed, newer has the older 1.9.0, and same has 1.10, which is
  // equal.
  for (const name of ['new', 'newer', 'same']) put(join(shipped, name, 'SKILL.md'), versioned('1.10.0'));
  put(join(shipped, 'new', 'lib', 'node_modules', 'x.js'), '');
  put(join(shipped, 'new', 'lib', 'tool.mjs'), '');
  put(join(shipped, 'no-skill', 'x'), '');
  put(join(skillsDir, 'newer', 'SKILL.md'), versioned('1.9.0'));
  put(join(skillsDir, 'newer', 'old-file'), '');
  // Written as 1.10 so that the text itself shows at the end whether the file was copied over.
  put(join(skillsDir, 'same', 'SKILL.md'), versioned('1.10'));
  // Three states in which a power cut can leave a file: absent, without content, or nothing but
  // zero bytes.
  const lost = ['missing', 'empty', 'zeros'];
  for (const name of ['SKILL.md', 'changed', ...lost]) put(join(shipped, 'unflushed', name), versioned('1.10.0'));
  const left = { 'SKILL.md': versioned('1.10.0'), changed: 'by an agent', empty: '', zeros: '\0\0' };
  for (const [name, text] of Object.entries(left)) put(join(skillsDir, 'unflushed', name), text);
  // The mark is what makes a skill of equal version be looked through for lost files; without it
  // the folder would be skipped.
  put(join(skillsDir, '_unflushed-unflushed'), '');

  // Called directly, since getSkillsDir copies just once in a process and has done so already.
  await copyBundledSkills(skillsDir, shipped);

  // The call returns when the copying is done, while the worker still flushes files and removes
  // the marks after that. Hence the polling until no _unflushed- name is left.
  await expect.poll(() => readdirSync(skillsDir).sort()).toEqual(['new', 'newer', 'same', 'unflushed']);
  const found = ['changed', ...lost].map((name) => readFileSync(join(skillsDir, 'unflushed', name), 'utf8'));
  expect(found).toEqual(['by an agent', ...lost.map(() => versioned('1.10.0'))]);
  expect(readdirSync(join(skillsDir, 'new', 'lib'))).toEqual(['tool.mjs']);
  // A newer version replaces the folder as a whole, so old-file is gone.
  expect(readdirSync(join(skillsDir, 'newer'))).toEqual(['SKILL.md']);
  expect(readFileSync(join(skillsDir, 'same', 'SKILL.md'), 'utf8')).toBe(versioned('1.10'));
});

let market: TestServer;
/**
 * Keyed by path and query exactly as requested. The server looks here at each request, so entries
 * can be added while it runs, and an unknown path gets a 404.
 */
const answers = new Map<string, { status?: number; type?: string; body: string | Buffer }>();
beforeAll(async () => {
  market = await startServer((request, response) => {
    const {
      status = 200,
      type = 'application/octet-stream',
      body,
    } = answers.get(request.url ?? '') ?? {
      status: 404,
      body: '',
    };
    response.writeHead(status, { 'Content-Type': type }).end(body);
  });
});
afterAll(() => market.stop());

/**
 * Without end() the output stream would never finish, and neither would buffer().
 */
async function archive(files: Record<string, string>): Promise<Buffer> {
  const zip = new ZipFile();
  for (const [path, text] of Object.entries(files)) zip.addBuffer(Buffer.from(text), path);
  zip.end();
  return buffer(zip.outputStream);
}

test('an archive is installed from where its instructions lie', async () => {
  const path = 'repo-main/skills/foo/';
  const zip = await archive({
    'repo-main/readme.md': '',
    [`${path}SKILL.md`]: skillText('Foo'),
    [`${path}a/b.txt`]: 'b',
  });
  answers.set('/foo.zip', { body: zip });
  // An address may answer with JSON that names the archive, in which case the download goes on
  // from there.
  answers.set('/foo', { type: 'application/json', body: JSON.stringify({ data: { url: `${market.url}/foo.zip` } }) });
  // Another skill already holds the folder foo, so Foo has to go to foo-2.
  put(join(skillsDir, 'foo', 'SKILL.md'), skillText('another'));

  expect(await installSkillFromUrl(`${market.url}/foo`)).toEqual({ success: true, name: 'Foo' });
  expect(readFileSync(join(skillsDir, 'foo-2', 'a', 'b.txt'), 'utf8')).toBe('b');
  const [before] = (await listPromptSkills()).filter(({ name }) => name === 'Foo');
  answers.set('/foo.zip', { body: await archive({ 'SKILL.md': skillText('Foo', 'new') }) });
  expect(await installSkillFromUrl(`${market.url}/foo.zip`)).toMatchObject({ success: true });
  expect(readdirSync(join(skillsDir, 'foo-2'))).toEqual(['SKILL.md']);
  expect(await listPromptSkills()).toContainEqual(before);
  expect(await getPromptSkillContent('foo')).toBe(skillText('another'));
});

test('skills that arrive together each keep a folder, though all with Chinese names want the same', async () => {
  const names = ['写作助手', '绘图助手', '表格助手'];
  for (const [index, name] of names.entries()) {
    answers.set(`/${index}`, { body: await archive({ 'SKILL.md': skillText(name) }) });
  }
  // All three start without being awaited, so they compete for the one folder name skill.
  const installed = names.map((_, index) => installSkillFromUrl(`${market.url}/${index}`));
  const isCopying = () => readdirSync(skillsDir).includes('_incoming-skill');
  // Waits for an installation to be under way, so that the skill created next arrives in the
  // middle of it. Each setImmediate lets the event loop carry the installations forward.
  while (!isCopying()) await new Promise(setImmediate);
  await createPromptSkillFromContent('翻译助手', '', '');
  expect(await Promise.all(installed)).toEqual(names.map((name) => ({ success: true, name })));
  expect((await listPromptSkills()).map(({ name }) => name).sort()).toEqual([...names, '翻译助手'].sort());
});

test.each([
  { why: 'missing', body: '', status: 404, error: /^Download failed: 404$/ },
  { why: 'broken', body: 'rubbish', error: /end of central directory/i },
  { why: 'no JSON either', body: '{rubbish', error: /^Failed to parse download response: / },
  { why: 'an answer without an address', body: '{"code":1}', error: /no download URL found: {"code":1}$/ },
  { why: 'nowhere', body: '{"url":"/gone"}', error: /^Failed to parse download response: / },
])('an archive that is $why changes nothing', async ({ body, status, error }) => {
  // A case without a status passes undefined, for which the server's default of 200 steps in.
  answers.set('/bad', { body, status });
  expect(await installSkillFromUrl(`${market.url}/bad`)).toEqual({
    success: false,
    error: expect.stringMatching(error),
  });
  // Not even a folder for incoming files may stay behind.
  expect(readdirSync(skillsDir)).toEqual([]);
});

test('an archive writes nothing outside its folder', async () => {
  const good = await archive({ 'SKILL.md': skillText('climber'), 'xx/escaped.txt': 'x' });
  // The zip library refuses a path with .. in it, so the name is swapped in the finished bytes.
  // Both strings have three characters, which keeps lengths and offsets right, and latin1 maps
  // every byte to one character and back.
  answers.set('/climber', { body: Buffer.from(good.toString('latin1').replaceAll('xx/', '../'), 'latin1') });
  expect(await installSkillFromUrl(`${market.url}/climber`)).toMatchObject({ success: false });

  const zip = new ZipFile();
  zip.addBuffer(Buffer.from(skillText('linker')), 'SKILL.md');
  // The mode marks the entry as a symbolic link, and its content is the target, a folder outside
  // the skill. The link is left out and the rest installed.
  zip.addBuffer(Buffer.from(userData), 'out', { mode: 0o120777 });
  zip.end();
  answers.set('/linker', { body: await buffer(zip.outputStream) });
  expect(await installSkillFromUrl(`${market.url}/linker`)).toMatchObject({ success: true });
  expect(readdirSync(skillsDir)).toEqual(['linker']);
  expect(readdirSync(join(skillsDir, 'linker'))).toEqual(['SKILL.md']);
});

test('the second market is asked only when the first one fails', async () => {
  const addresses = {
    skillMarketApi: market.url,
    skillMarketPage: `${market.url}/search`,
    skillMarketHost: 'cdn.example.com',
  };
  // The second link has an x where the host has a dot, so it must not match, and Two ends up
  // without an address.
  const page = `<h3 class="SkillCard_titleEn__x">One</h3><p class="SkillCard_desc__y">first</p>
    <a href="//cdn.example.com/bss/skills/1.zip">a</a>"https://cdn.example.com/bss/skills/1.zip"
    <h3 class="SkillCard_titleEn__x">Two</h3><a href="//cdnxexample.com/bss/skills/no.zip">b</a>`;
  answers.set('/search?keyword=%E5%91%A8', { body: page });
  // A code other than 0 counts as a failure even with status 200, so the page is searched instead.
  answers.set('/api/skills?keyword=%E5%91%A8', { body: '{"code":1}' });
  expect(await searchMarketSkills('周', addresses)).toEqual({
    results: [
      {
        name: 'One',
        description: 'first',
        slug: '',
        url: 'http://cdn.example.com/bss/skills/1.zip',
        source: 'cocoloop',
      },
      { name: 'Two', description: '', slug: '', url: '', source: 'cocoloop' },
    ],
    total: 2,
  });

  // The Chinese description is preferred, the space in the slug is encoded, and the missing
  // download count becomes 0.
  const skills = [{ name: 'A', description: 'en', description_zh: '中', slug: 'a b', ownerName: 'me' }];
  answers.set('/api/skills?keyword=%E5%91%A8', { body: JSON.stringify({ code: 0, data: { skills } }) });
  const { results, total } = await searchMarketSkills('周', addresses);
  expect(total).toBe(1);
  expect(results).toMatchObject([
    { name: 'A', description: '中', url: `${market.url}/api/v1/download?slug=a%20b`, author: 'me', downloads: 0 },
  ]);
  // An empty list is still a success: the page would have results to offer, but it is not asked.
  answers.set('/api/skills?keyword=%E5%91%A8', { body: '{"code":0,"data":{"skills":[]}}' });
  expect(await searchMarketSkills('周', addresses)).toEqual({ results: [], total: 0 });
  expect(await searchMarketSkills('周', {})).toEqual({ results: [], total: 0 });
});

test('a skill is listed whatever its name begins with, and whatever has become of the file of states', async () => {
  // A folder in this place cannot be read as a file, so the states count as empty and nothing is
  // written over it.
  mkdirSync(join(skillsDir, '_meta.json'));
  // Listing skips folders with a leading underscore, so the folder chosen for this name must not
  // begin with one.
  await createPromptSkillFromContent('_x', 'd', 'text');
  expect(await listPromptSkills()).toMatchObject([{ name: '_x', enabled: true }]);
});

test('Chinese names arrive from an archive that does not say they are UTF-8', async () => {
  const zip = new ZipFile();
  zip.addBuffer(Buffer.from(skillText('plain')), 'SKILL.md');
  zip.addBuffer(Buffer.from('x'), '说明.md');
  zip.end();
  const archive = await buffer(zip.outputStream);
  // PK\x01\x02 opens each entry of the central directory, and the flags lie 8 bytes further on.
  // Zeroing them clears the bit that declares the name to be UTF-8.
  archive.writeUInt16LE(0, archive.lastIndexOf('PK\x01\x02') + 8); // the flags of the last entry
  const host = await startServer((_request, response) => response.end(archive));
  await installSkillFromUrl(host.url).finally(host.stop);
  expect(readdirSync(join(skillsDir, 'plain'))).toContain('说明.md');
});
