/*
 * Measures the agent's back end: the delay of streamed pieces, the end of a cancelled turn, pauses
 * of the event loop, the cost of a long history and the start of a function skill. Three of the
 * measurements call the back end directly through `withModel`, which sets up a bot whose model is
 * a scripted service. They set `model.replies` before sending a message, so that the script is
 * ready when the turn asks. The streaming measurement instead starts the whole application and
 * sends pieces that carry their own time.
 */
import { spawnSync } from 'node:child_process';
import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { startApplication } from '#e2e/application';
import { executeSkillSandbox } from '#main/agent/function-skills/scriptRunner';
import { sendMessage } from '#main/agent/turn/chatTurn';
import { cancelChat } from '#main/agent/turn/runningTurns';
import { setCloudPermissions } from '#main/cloud/cloudAccount';
import { setCloudToken } from '#main/cloud/cloudLogin';
import { getDatabase } from '#main/core/store/database';
import { createModelProvider } from '#main/models/modelProviders';
import { createBot } from '#main/records/bots';
import { createConversation, workspacePath } from '#main/records/conversations';
import { addMessage } from '#main/records/messages';
import { startServer } from '#main/testing/httpServer';
import { type ScriptedAnswer, startTestModel, type TestModel } from '#main/testing/modelService';
import { median, useTemporaryStore } from '../tools';

/** Runs with a model service of its own, and without the log of every turn. */
async function withModel<T>(run: (model: TestModel, start: () => TurnStart) => Promise<T>): Promise<T> {
  useTemporaryStore();
  const { log } = console;
  // Logging is silenced for the whole process, so `console.log` has to be put back in `finally`,
  // even when a run throws.
  console.log = () => {};
  const model = await startTestModel();
  setCloudToken('token');
  setCloudPermissions({ allow_custom_provider: true });
  const provider = createModelProvider({ name: 'bench', type: 'openai', api_base: model.url, api_key: '' });
  const bot = createBot({ name: 'bench', model_provider_id: provider.id, model_id: 'm', tool_approval: 'off' });
  // Every call creates a conversation of its own, so turns started through different results share
  // no history.
  const start = () => {
    const { id } = createConversation(bot.id);
    const send = (content: string) => sendMessage({ conversationId: id, botId: bot.id, content });
    return { id, send };
  };
  try {
    return await run(model, start);
  } finally {
    await wait(100); // titles and summaries are still asked for
    model.stop();
    console.log = log;
  }
}

interface TurnStart {
  id: string;
  send(content: string): Promise<unknown>;
}

/** The time from sending a message to the request at the model, which answers at once. */
async function timeToRequest(model: TestModel, { send }: TurnStart): Promise<number> {
  const times: number[] = [];
  for (let round = 0; round < 9; round++) {
    // The scripted answer notes the moment at which the request reaches it. The rest of the turn
    // is awaited before the next round but not counted: sent at 100 and asked at 112 gives 12 ms,
    // however long the turn goes on.
    let asked = 0;
    model.replies = [
      (response) => {
        asked = performance.now();
        response.end('data: {"choices":[{"delta":{"content":"ok"}}]}\n\n');
      },
    ];
    const started = performance.now();
    await send('继续');
    times.push(asked - started);
  }
  return median(times);
}

function fillConversation(id: string, messages: number, everyPicture: number) {
  const data = `data:image/jpeg;base64,${'A'.repeat(200_000)}`;
  // One transaction for all messages avoids a commit for each. `transaction` only returns a
  // function, hence the call at the end.
  getDatabase().transaction(() => {
    // Counting down to 1 makes the last message an assistant's, so the next user message fits the
    // order. It also gives conversations of different length the same ending: with a picture at
    // every multiple of 20, the newest 40 messages hold pictures at 40 and 20, whether 40 or 2000
    // were added. Multiples of 20 are even, so the pictures belong to user messages.
    for (let index = messages; index > 0; index--) {
      const isUser = index % 2 === 0;
      const attachments = index % everyPicture === 0 ? [{ name: 'p.jpg', type: 'image' as const, data }] : [];
      const content = '一段普通长度的消息。'.repeat(30);
      addMessage({ conversation_id: id, role: isUser ? 'user' : 'assistant', content, attachments });
    }
  })();
}

const PIECES = 200;

/** A stream whose pieces say when they were sent. */
function streamPieces() {
  return startServer(async (request, response) => {
    request.resume();
    for (let piece = 0; piece < PIECES; piece++) {
      await wait(10);
      // `timeOrigin` plus `now()` is a time since the epoch, which other processes can compare
      // with their own. A bare `performance.now()` counts from the start of its process.
      response.write(
        `data: ${JSON.stringify({ choices: [{ delta: { content: `${performance.timeOrigin + performance.now()} ` } }] })}\n\n`,
      );
    }
    response.end();
  });
}

export const measurements = [
  {
    name: 'a streamed piece, from the model service to the page',
    async run() {
      const service = await streamPieces();
      const application = startApplication();
      const page = await application.page();
      // The address goes in as an argument because the function runs in the page, where `service`
      // doesn't exist.
      const delays = await page.evaluate(async (api_base) => {
        await api.cloud.setToken('token');
        await api.cloud.setPermissions({ allow_custom_provider: true });
        const { id } = await api.model.invoke('create', { name: 'b', type: 'openai', api_base, api_key: '' });
        const found: number[] = [];
        const now = () => performance.timeOrigin + performance.now();
        // A content event must hold exactly one piece, as its whole text is read as a number. The
        // space at the end of a piece does no harm to `Number`.
        api.chat.onStream((event) => event.type === 'content' && found.push(now() - Number(event.content)));
        await api.llm.invoke('call', id, 'm', [{ role: 'user', content: 'go' }]);
        return found;
      }, service.url);
      // The application is stopped before the direct reading, so that it takes no processor time
      // from the reference.
      await application.stop();
      const direct: number[] = [];
      const response = await fetch(service.url, { method: 'POST', body: '{}' });
      for await (const chunk of response.body ?? []) {
        // The time is picked out of the raw event text: 13 or more digits and dots in a row, as in
        // `1700000000000.5`. If a chunk holds several pieces, the first one counts.
        const sent = new TextDecoder().decode(chunk).match(/[\d.]{13,}/)?.[0];
        direct.push(performance.timeOrigin + performance.now() - Number(sent));
      }
      service.stop();
      return { value: median(delays), reference: median(direct), unit: 'ms', aim: 'at most 5 ms more' };
    },
  },
  {
    name: 'a cancel in the middle of a command, until the turn has ended',
    run: () =>
      withModel(async (model, start) => {
        const times: number[] = [];
        for (let round = 0; round < 5; round++) {
          const { id, send } = start();
          // The command leaves one process in the background and one in the foreground, so the
          // cancel meets both. The file it touches first shows that it's really running.
          model.replies = [{ calls: [['run_command', { command: 'touch started; sleep 60 & sleep 60' }]] }];
          // The turn isn't awaited here, because it has to be under way when the cancel comes.
          // It's awaited after the cancel, and that wait is what the clock measures.
          const turn = send('go');
          while (!existsSync(join(workspacePath(id), 'started'))) await wait(5);
          const cancelled = performance.now();
          cancelChat(id);
          await turn;
          times.push(performance.now() - cancelled);
        }
        return { value: median(times), reference: 0, unit: 'ms', aim: 'at most 150 ms' };
      }),
  },
  {
    name: 'the longest pause of the back end while commands, scripts and file tools run',
    run: () =>
      withModel(async (model, start) => {
        const { id, send } = start();
        // The character takes three bytes in UTF-8, so the file has 30 MB.
        writeFileSync(join(workspacePath(id), 'big.txt'), '字'.repeat(10_000_000));
        const calls: ScriptedAnswer['calls'] = [
          ['run_command', { command: 'node -e "console.log(\'x\'.repeat(1e6))"' }],
          ['file_ops', { action: 'read', path: 'big.txt' }],
          ['file_ops', { action: 'copy', path: 'big.txt', dest: 'copy.txt' }],
          ['file_ops', { action: 'tree', path: '/usr/lib' }],
        ];
        const delay = monitorEventLoopDelay({ resolution: 1 });
        // The first pass runs with the monitor off and only warms up. The second does the same
        // work and is the one recorded.
        for (const isWarm of [false, true]) {
          if (isWarm) delay.enable();
          // The model asks for the four tools twice and then closes the turn with text, so a pass
          // makes eight tool calls.
          model.replies = [{ calls }, { calls }, { content: 'ok' }];
          // The script keeps its thread busy until the last 10 ms of a second: started at 200 ms
          // past the second, it spins for about 790 ms. It runs beside the turn, so a script that
          // held up the back end would show as a pause.
          await Promise.all([send('go'), executeSkillSandbox('while (Date.now() % 1000 < 990);', {}, undefined, 2000)]);
        }
        delay.disable();
        // The histogram counts in nanoseconds, so dividing by 1e6 gives milliseconds.
        return { value: delay.max / 1e6, reference: 0, unit: 'ms', aim: 'at most 50 ms' };
      }),
  },
  {
    name: 'the request of a turn after 2,000 messages with 100 pictures, beside the newest 40 alone',
    run: () =>
      withModel(async (model, start) => {
        const [long, short] = [start(), start()];
        fillConversation(long.id, 2000, 20);
        fillConversation(short.id, 40, 20);
        const reference = await timeToRequest(model, short);
        const value = await timeToRequest(model, long);
        return { value, reference, unit: 'ms', aim: 'at most 3 times' };
      }),
  },
  {
    name: 'a function skill that does nothing, beside node with an empty file',
    async run() {
      const file = join(useTemporaryStore(), 'empty.js');
      writeFileSync(file, '');
      const times: number[] = [];
      const bare: number[] = [];
      // Both kinds of start take turns within a round, so a change in the machine's load touches
      // both. The skill's time is the duration that the sandbox itself reports, while the bare
      // start is timed around the blocking `spawnSync`.
      for (let round = 0; round < 15; round++) {
        const started = performance.now();
        spawnSync(process.execPath, [file]);
        bare.push(performance.now() - started);
        times.push((await executeSkillSandbox('', {})).duration);
      }
      return { value: median(times), reference: median(bare), unit: 'ms', aim: 'at most 1.5 times' };
    },
  },
];
