/*
 * Tests for the stored MCP server records and for the processes that run them, against real child
 * processes. Two official servers are run through npx; the other cases use small Node programs,
 * above all a scripted server whose tools misbehave on request. Calls start a server by themselves
 * when it is not running, so many tests never start one explicitly. Ids come from the database,
 * and the processes are stopped after each test.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { applicationRoot } from '#main/core/installation/application';
import { getDatabase } from '#main/core/store/database';
import { createBot, getBot } from '#main/records/bots';
import { useTemporaryUserData } from '#main/testing/userData';
import {
  callMcpTool,
  deleteMcpServer,
  editMcpServer,
  getMcpServerStatus,
  prepareMcpTools,
  startMcpServer,
  stopAllMcpServers,
  stopMcpServer,
  untilMcpServerStarted,
} from './mcpProcesses';
import { createMcpServer, getMcpServer, listMcpServers, updateMcpServer } from './mcpServers';

const folder = useTemporaryUserData();
// Keeps the output quiet and also records the calls, which the last test searches for a server's
// logged words.
vi.spyOn(console, 'error').mockImplementation(() => {});
// Otherwise a server would outlive its test, since nothing else here ends most of them.
afterEach(stopAllMcpServers);

/** Waits for as long as the servers take to start. */
const prepare = (ids: string[], signal?: AbortSignal) => prepareMcpTools(ids, signal, 600_000);

/**
 * With -y, npx fetches a missing package without asking, so the first run may need the network.
 * Further arguments go to the server itself.
 */
const official = (name: string, ...args: string[]) =>
  createMcpServer({ name, command: 'npx', args: ['-y', `@modelcontextprotocol/server-${name}`, ...args] });

/** A server whose tools do what tests need. */
function scripted(): string {
  const script = join(folder, 'server.mjs');
  // The tools come in two pages, with nameless entries that must be dropped. "first" gets its
  // answer only when "second" is called. "noisy" turns "held" into a list that collects what the
  // client sends back, and "heard" returns it. Its own answer is cut four bytes before the end:
  // two bytes are the closing quote and brace, the other two belong to the last character, so the
  // cut falls inside that character. A tool name without a branch, such as "silent", is never
  // answered.
  writeFileSync(
    script,
    `import { createInterface } from 'node:readline';
    const send = (message) => process.stdout.write(JSON.stringify({ jsonrpc: '2.0', ...message }) + '\\n');
    let held;
    createInterface({ input: process.stdin }).on('line', (line) => {
      const { id, method, params = {}, result, error } = JSON.parse(line);
      if (method === 'initialize') send({ id, result: {} });
      if (method === 'tools/list')
        send({ id, result: params.cursor ? { tools: [{ name: 'b' }] } : { tools: [null, { name: 'a' }, {}], nextCursor: 'x' } });
      if (method !== 'tools/call') return held?.push({ method, result, error, params });
      const { name, arguments: args } = params;
      if (name === 'first') held = id;
      if (name === 'second') { send({ id, result: 2 }); send({ id: held, result: 1 }); }
      if (name === 'noisy') {
        process.stdout.write('a log line\\n{"broken\\n');
        send({ method: 'notifications/progress', params: {} });
        held = [];
        send({ id, method: 'ping' });
        send({ id, method: 'roots/list' });
        const text = JSON.stringify({ id, result: '你好' });
        const bytes = Buffer.from(text);
        process.stdout.write(bytes.subarray(0, bytes.length - 4));
        setTimeout(() => process.stdout.write(Buffer.concat([bytes.subarray(-4), Buffer.from('\\n')])), 20);
      }
      if (name === 'heard') send({ id, result: held });
      if (name === 'refuse') send({ id, error: { code: -32601, ...args } });
      if (name === 'die') process.exit(1);
    });`,
  );
  return createMcpServer({ name: 'scripted', command: 'node', args: [script] }).id;
}

test('records keep their environment secret and every field that an update leaves out', () => {
  const { id } = createMcpServer({ name: 'a', command: 'x', env: { KEY: 'secret' } });
  // Reads the raw column, since getMcpServer returns the environment already readable.
  const stored = () => getDatabase().prepare('SELECT env FROM mcp_servers WHERE id = ?').pluck().get(id) as string;
  expect(stored()).not.toContain('secret');
  // The name and the environment were not in the update and must come back unchanged.
  expect(updateMcpServer(id, { enabled: false, args: ['-v'] })).toMatchObject({
    name: 'a',
    args: ['-v'],
    env: { KEY: 'secret' },
    enabled: false,
    tools: [],
  });
  // A row whose environment is stored as plain JSON is still read. The next update encrypts it,
  // even one that only changes the name.
  getDatabase().prepare('UPDATE mcp_servers SET env = ?').run('{"OLD":"clear"}');
  expect(getMcpServer(id)?.env).toEqual({ OLD: 'clear' });
  updateMcpServer(id, { name: 'b' });
  expect(stored()).not.toContain('clear');
  // The list must hold exactly this one record, so no other test may have stored a server before.
  expect(listMcpServers()).toMatchObject([{ name: 'b', env: { OLD: 'clear' } }]);

  const agent = createBot({ name: 'agent', mcp_ids: ['other', id] });
  // The second deletion finds no record and returns false; the agent keeps the id that was not
  // deleted.
  expect([deleteMcpServer(id), deleteMcpServer(id)]).toEqual([true, false]);
  expect(getBot(agent.id)?.mcp_ids).toEqual(['other']);
});

// The disabled server and the unknown id are handed over with the two real ones and must not keep
// prepare from finishing.
test('official servers give their tools at first use and answer calls', async () => {
  const everything = official('everything');
  const files = official('filesystem', applicationRoot());
  const off = createMcpServer({ name: 'off', command: 'never-started' });
  updateMcpServer(off.id, { enabled: false });

  await prepare([everything.id, files.id, off.id, 'missing']);

  expect(getMcpServer(everything.id)?.tools).toContainEqual(
    expect.objectContaining({ name: 'echo', inputSchema: expect.objectContaining({ type: 'object' }) }),
  );
  expect(await callMcpTool(everything.id, 'echo', { message: '你好' })).toMatchObject({
    content: [{ type: 'text', text: expect.stringContaining('你好') }],
  });
  // The filesystem server was given the application folder as its argument, and this file lies
  // directly in it.
  const path = join(applicationRoot(), 'package.json');
  expect(await callMcpTool(files.id, 'read_text_file', { path })).toMatchObject({
    content: [{ type: 'text', text: expect.stringContaining('"trellisk"') }],
  });

  // False because the server already runs; stopping likewise reports true only when there was
  // something to stop.
  expect(startMcpServer(everything.id)).toBe(false);
  expect([stopMcpServer(everything.id), stopMcpServer(everything.id)]).toEqual([true, false]);
  expect(getMcpServerStatus(everything.id)).toBe('stopped');
});

test('answers find their calls, whatever else the server writes', async () => {
  const id = scripted();
  // Not awaited, because its answer comes only after the second call. The results 2 and 1 then
  // show that answers are matched by id and not by order of arrival.
  const first = callMcpTool(id, 'first', {});
  expect(await Promise.all([callMcpTool(id, 'second', {}), first])).toEqual([2, 1]);
  // The null entry and the one without a name are gone, and the page behind the cursor has been
  // added.
  expect(getMcpServer(id)?.tools).toEqual([{ name: 'a' }, { name: 'b' }]);

  // Before the answer come a log line, broken JSON, a notification and two requests that carry
  // this call's own id. None of them may settle the call.
  expect(await callMcpTool(id, 'noisy', {})).toBe('你好');
  // A ping is answered with an empty result, and any other request with an error. The progress
  // notification has no id and gets no reply, so there are just two entries.
  expect(await callMcpTool(id, 'heard', {})).toEqual([
    { params: {}, result: {} },
    { params: {}, error: { code: -32601, message: 'Method not found' } },
  ]);
});

test('a failing call has its reason, and the server stays as it is', async () => {
  const id = scripted();
  await expect(callMcpTool(id, 'refuse', { message: 'Method not found' })).rejects.toThrow('Method not found');
  // Without a message, the whole error object serves as the reason.
  await expect(callMcpTool(id, 'refuse', {})).rejects.toThrow('{"code":-32601}');
  // No branch answers this tool, so only the limit of 50 ms ends the call.
  await expect(callMcpTool(id, 'silent', {}, { timeoutMs: 50 })).rejects.toThrow('MCP JSON-RPC timeout after 50ms');
  const stop = new AbortController();
  const stopped = callMcpTool(id, 'silent', {}, { signal: stop.signal });
  stop.abort();
  await expect(stopped).rejects.toThrow('Aborted');
  // Refusals, a timeout and an abort concern single calls; the process has to survive them.
  expect(getMcpServerStatus(id)).toBe('running');

  // The exit must reject the waiting call at once, long before its time limit.
  await expect(callMcpTool(id, 'die', {})).rejects.toThrow('MCP server has ended');
  expect(getMcpServerStatus(id)).toBe('stopped');
});

// A missing program never becomes a process, while the other one starts and exits with code 3.
// Both must end in the same error instead of using up the time allowed for starting.
test.each([
  { why: 'is missing', command: 'no-such-program', args: [] },
  { why: 'ends at once', command: 'node', args: ['-e', 'process.exit(3)'] },
])('a server whose program $why fails its call at once', async ({ command, args }) => {
  const { id } = createMcpServer({ name: 'bad', command, args });
  await expect(callMcpTool(id, 'any', {})).rejects.toThrow('Failed to start MCP server');
  expect(getMcpServerStatus(id)).toBe('stopped');
});

test('a turn that was stopped says nothing against its servers', async () => {
  const id = scripted();
  // The signal is aborted from the outset. This must not be remembered as a failure of the server,
  // or the next prepare would skip it and find no tools.
  await prepare([id], AbortSignal.abort());
  await prepare([id]);
  expect(getMcpServer(id)?.tools).toHaveLength(2);
});

test('a server that offers no tools has started once it has said so', async () => {
  // Every request but initialize is refused, including the one for tools. Notifications have no id
  // and get no answer.
  const code = `require('node:readline').createInterface({ input: process.stdin }).on('line', (line) => {
    const { id, method } = JSON.parse(line);
    const answer = method === 'initialize' ? { result: {} } : { error: { code: -32601, message: 'Method not found' } };
    if (id) console.log(JSON.stringify({ jsonrpc: '2.0', id, ...answer }));
  })`;
  const { id } = createMcpServer({ name: 'prompts', command: 'node', args: ['-e', code] });
  startMcpServer(id);
  await untilMcpServerStarted(id);
  // Being refused the list of tools counts as the end of starting, not as a failure.
  expect(getMcpServerStatus(id)).toBe('running');
});

test('a server that has become another program forgets its tools; a new name changes nothing', async () => {
  const id = scripted();
  await prepare([id]);
  const { command, args, env } = getMcpServer(id) ?? {};
  // The same command, arguments and environment are passed again with the new name, so the values
  // have to be compared, not merely their presence.
  expect(editMcpServer(id, { name: 'renamed', command, args, env })?.tools).toHaveLength(2);
  // Another environment may mean other tools: the stored ones are dropped and the running process
  // is stopped.
  expect(editMcpServer(id, { env: { MODE: 'other' } })?.tools).toEqual([]);
  expect(getMcpServerStatus(id)).toBe('stopped');
});

test("a server's last words are logged without its keys, and turns don't wait twice for a silent one", async () => {
  const script = (code: string) =>
    createMcpServer({ name: 's', command: 'node', args: ['-e', code], env: { KEY: 'sk-1' } }).id;
  // The program writes its key to standard error and ends; in the log the value must be replaced
  // by asterisks.
  await prepare([script('console.error("bad key", process.env.KEY)')]);
  // Polled, because the output arrives at some point after prepare has returned.
  await expect.poll(() => vi.mocked(console.error).mock.calls.flat()).toContain('bad key ****');
  // The interval keeps the process alive, but it never answers initialize.
  const silent = script('setInterval(() => {}, 1000)');
  await prepareMcpTools([silent], undefined, 50);
  // The helper allows 600 seconds. This returns in time only because the server already used up
  // its 50 ms above and is not waited for again.
  await prepare([silent]);
  // The last argument limits the wait for the start. The call fails after it, yet the process is
  // left running and may still get ready.
  await expect(callMcpTool(silent, 'any', {}, {}, 50)).rejects.toThrow('MCP server is still starting');
  expect(getMcpServerStatus(silent)).toBe('running');
  // An empty command cannot be launched and is reported as not started.
  expect(startMcpServer(createMcpServer({ name: 'empty', command: '' }).id)).toBe(false);
});
