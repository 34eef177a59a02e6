/*
 * Measures how listing and making generations holds up against the bare database work behind it.
 * The two listing measurements fill a temporary store through `startAfresh`, then time
 * `listAllGenerations` beside hand-written queries on the same rows. The third has a child process
 * answer as the picture service and watches how long this process's event loop is blocked
 * meanwhile. The store has to be set up before statements are prepared or a provider is created,
 * since both belong to the database in use.
 */
import { spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setCloudPermissions } from '#main/cloud/cloudAccount';
import { getDatabase } from '#main/core/store/database';
import { generateImages } from '#main/image/generateImages';
import { listAllGenerations } from '#main/image/generations';
import { getOrCreateDefaultSession } from '#main/image/sessions';
import { createModelProvider } from '#main/models/modelProviders';
import { grainyPicture } from '#main/testing/pictures';
import { compareTimes, medianTime, useTemporaryStore } from '../tools';

const PAGE = 25;
const RECORDS = 100_000;
const FINISHED = "FROM image_generations WHERE status = 'done'";
/**
 * Many records filled in at once share the same millisecond in `created_at`; `rowid` gives them a
 * fixed order.
 */
const NEWEST_FIRST = 'ORDER BY created_at DESC, rowid DESC';

/** In a process of its own, so that its work does not count. */
const SERVICE = `
  const picture = require('node:crypto').randomBytes(20e6);
  picture.write('89504e470d0a1a0a', 'hex'); // begins as a PNG
  const b64_json = picture.toString('base64');
  const answer = Buffer.from(JSON.stringify({ data: [{ b64_json }] }));
  const server = http.createServer((request, response) => request.resume().on('end', () => response.end(answer)));
  server.listen(0, '127.0.0.1', () => console.log(server.address().port));`;

/** Ten photos of the size to which the pages reduce references. */
async function makeReferences(): Promise<string[]> {
  const photo = grainyPicture(1024, 1024, 30);
  // One photo encoded once; the array holds the same string ten times, but stored as JSON it is
  // written out ten times.
  return Array(10).fill(`data:image/jpeg;base64,${(await photo.jpeg().toBuffer()).toString('base64')}`);
}

/** Empties the table, and answers the bare insert of one finished record. */
function startAfresh(references: string[]): () => void {
  useTemporaryStore();
  getDatabase().exec('DELETE FROM image_generations');
  const [session, text] = [getOrCreateDefaultSession(), JSON.stringify(references)];
  const insert = getDatabase().prepare(
    "INSERT INTO image_generations (id, session_id, ref_images, status, created_at) VALUES (?, ?, ?, 'done', ?)",
  );
  // Called alone, this is one insert with its own commit, which serves as a reference below;
  // `fill` calls it many times inside one transaction.
  return () => insert.run(randomUUID(), session, text, new Date().toISOString());
}

function fill(count: number, references: string[]): void {
  const insert = startAfresh(references);
  // The last pair of brackets runs the transaction. One commit for all rows keeps 100,000 inserts
  // from taking far longer.
  getDatabase().transaction(() => Array.from({ length: count }, insert))();
}

export const measurements = [
  {
    name: `a page of ${PAGE} generations with ten references each`,
    async run() {
      fill(PAGE, await makeReferences());
      const whole = getDatabase().prepare<[], { ref_images: string }>(`SELECT * ${FINISHED} ${NEWEST_FIRST}`);
      // The costly way to list: every column is read and all references are parsed. The aim of 0.2
      // can hardly be met by a listing that does the same.
      const readWhole = () => whole.all().map((row) => JSON.parse(row.ref_images));
      return { ...compareTimes(7, () => listAllGenerations(1, PAGE), readWhole), aim: 'at most 0.2 times' };
    },
  },
  {
    name: `the last page of ${RECORDS} generations`,
    async run() {
      fill(RECORDS, []);
      // A count and the last 25 row numbers, found behind an offset of 99,975, are the bare work
      // for page 4000.
      const count = getDatabase().prepare(`SELECT count(*) ${FINISHED}`);
      const rows = getDatabase().prepare(
        `SELECT rowid ${FINISHED} ${NEWEST_FIRST} LIMIT ${PAGE} OFFSET ${RECORDS - PAGE}`,
      );
      const times = compareTimes(
        21,
        () => listAllGenerations(RECORDS / PAGE, PAGE),
        () => [count.get(), rows.all()],
      );
      return { ...times, aim: 'at most 2 times' };
    },
  },
  {
    name: 'the longest block while ten pictures of 20 MB are made from ten references',
    async run() {
      const refImages = await makeReferences();
      // Runs before the provider is created, because `startAfresh` changes to a new store.
      const reference = medianTime(5, startAfresh(refImages));
      // Code passed with `-e` can use built-in modules such as `http` without requiring them. The
      // service listens on a free port chosen by the system and prints it, so the first output is
      // both the port and the sign that it is ready.
      const service = spawn(process.execPath, ['-e', SERVICE]);
      const api_base = `http://127.0.0.1:${Number((await once(service.stdout, 'data'))[0])}`;
      setCloudPermissions({ allow_custom_provider: true });
      const provider = createModelProvider({ name: '', type: 'openai', api_base, api_key: '' });
      const order = {
        prompt: '',
        modelProviderId: provider.id,
        modelId: 'flux',
        size: '1:1',
        refImages,
        batchCount: 10,
      };
      const { log } = console;
      // Keeps log output out of the measured time; the real function is put back right after.
      console.log = () => {};
      const delays = monitorEventLoopDelay({ resolution: 1 });
      delays.enable();
      const records = await generateImages(order);
      delays.disable();
      console.log = log;
      service.kill();
      // A failed picture is reported in its record, so without this check a quick failure would
      // pass as a good time. It comes after the service is stopped and the log restored.
      const failed = records.find(({ error }) => error);
      if (failed) throw new Error(failed.error);
      // The histogram counts in nanoseconds: 85,000,000 become 85 ms.
      return { value: delays.max / 1e6, reference, unit: 'ms', aim: 'at most 100 ms or 2 times, whichever is more' };
    },
  },
];
