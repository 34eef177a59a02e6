/*
 * Runs the canvas operations against a database and files in a temporary data directory. Most of
 * it is about who owns a file: a node's record, a character, or the record of a generated picture
 * or video may name the same path, and the file has to go with the last that needs it, neither
 * sooner nor later. Other tests cover defaults, order, damaged data and copies of projects.
 * `newProject` gives a test a canvas of its own, so that the names in its folder can be compared
 * exactly.
 */
import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, expect, onTestFinished, test, vi } from 'vitest';
import { getDatabase } from '#main/core/store/database';
import { addToCreation } from '#main/gallery/archive';
import { getItem } from '#main/gallery/items';
import { imageGenOperations as images } from '#main/image/operations';
import { useTemporaryUserData } from '#main/testing/userData';
import { videoGenOperations as videos } from '#main/video/operations';
import { updateDownload } from '#main/video/records';
import { cloneCharacters } from './characters';
import { canvasOperations as canvas } from './operations';

const dataDir = useTemporaryUserData();
afterEach(() => void vi.useRealTimers());

/**
 * The subtype decides the extension of the saved file, and the content lets a test tell which
 * picture it reads back.
 */
const picture = (subtype = 'png', content = 'picture') => `data:image/${subtype};base64,${btoa(content)}`;
const read = (path: string) => readFileSync(join(dataDir, path), 'utf8');

/**
 * `addNode` takes no parameters, so it can be handed to `Array.from` as it is. `files` reads the
 * folder of the project and throws while there is none, hence the tests that write there directly
 * create it first.
 */
function newProject() {
  const { id } = canvas.createProject({});
  const addNode = () =>
    canvas.createNode(id, { type: 'refImage', position_x: 0, position_y: 0, data: { text: 'a' } }).id;
  const connect = (source_node_id: string, target_node_id: string) =>
    canvas.createEdge(id, { source_node_id, source_handle: 'output', target_node_id, target_handle: 'input' }).id;
  return { id, addNode, connect, files: () => readdirSync(join(dataDir, 'canvas', id)).sort() };
}

test('a new project takes defaults; an update takes its values as they are', () => {
  // On creation a concurrency of 0 counts as not given and becomes 1, while the update below keeps
  // the 0 and the empty title.
  const project = canvas.createProject({ concurrency: 0, system_prompt: '暖色' });
  expect(project).toMatchObject({ title: 'New Canvas', concurrency: 1, layout_direction: 'LR', vision_model_id: '' });
  const changed = canvas.updateProject(project.id, { title: '', concurrency: 0, layout_direction: 'TB' });
  expect(changed).toMatchObject({ title: '', concurrency: 0, layout_direction: 'TB', system_prompt: '暖色' });
  expect(canvas.updateProject(project.id, {})?.layout_direction).toBe('TB');
  // A direction that is not known falls back to LR, even though the project stood at TB.
  expect(canvas.updateProject(project.id, { layout_direction: 'tb' as 'TB' })?.layout_direction).toBe('LR');
  expect(canvas.updateProject('none', { title: 'x' })).toBeNull();
});

test('what is made in one millisecond keeps its order, and only real changes move a project up', () => {
  // The clock stands still, so the eight nodes and their edges share one time and their order
  // cannot come from it.
  vi.useFakeTimers({ toFake: ['Date'] });
  const { id, addNode, connect } = newProject();
  const nodes = Array.from({ length: 8 }, addNode);
  const [first = '', second = ''] = nodes;
  // Each node gets an edge to the first, which also points to itself. Deleting the first node must
  // therefore empty the whole list of edges.
  const edges = nodes.map((node) => connect(node, first));
  expect(canvas.listNodes(id).map((node) => node.id)).toEqual(nodes);
  expect(canvas.listEdges(id).map((edge) => edge.id)).toEqual(edges);

  // Tells whether a write has set the project's time. The clock moves on by a second before and
  // then stands, so a touched project has exactly the present time and an untouched one an older
  // time.
  const moves = (write: () => unknown) => {
    vi.advanceTimersByTime(1000);
    write();
    return canvas.getProject(id)?.updated_at === new Date().toISOString();
  };
  expect(moves(() => canvas.updateNodePositions([{ id: first, position_x: 5, position_y: 6 }]))).toBe(false);
  expect(moves(() => canvas.updateNode(first, {}))).toBe(false);
  expect(moves(() => canvas.createCharacter(id))).toBe(false);
  // The inner `expect` takes the error, so that `moves` can go on and see that the failed edge has
  // left the project's time alone.
  expect(moves(() => expect(() => connect(first, 'none')).toThrow('FOREIGN KEY'))).toBe(false);
  expect(moves(() => canvas.updateNode(first, { data: { size: '3:2' } }))).toBe(true);
  expect(moves(() => canvas.deleteEdge(edges[7] ?? ''))).toBe(true);
  expect(canvas.getNode(first)).toMatchObject({ position_x: 5, position_y: 6, width: 240 });
  // The update put new data in the place of the old: the text is gone, not merged with the size.
  expect(canvas.getNode(first)?.data).toEqual({ size: '3:2' });

  // The node belongs to the first project, so a save of another project's state must not reach it.
  canvas.saveProjectState(newProject().id, [{ id: second, position_x: 9, position_y: 9, data: {} }]);
  expect(canvas.getNode(second)).toMatchObject({ position_x: 0, data: { text: 'a' } });
  expect(moves(() => canvas.deleteNode(first))).toBe(true);
  expect(canvas.listEdges(id)).toEqual([]);
});

test('a node with damaged data opens empty, and its canvas with it', () => {
  const { id, addNode } = newProject();
  const damaged = [addNode(), addNode()];
  // The first text breaks off and cannot be parsed. The second is valid JSON but no object, which
  // a mere catch around the parsing would let through.
  for (const [index, data] of ['{"text": "a', 'null'].entries()) {
    getDatabase().prepare('UPDATE canvas_nodes SET data = ? WHERE id = ?').run(data, damaged[index]);
  }
  addNode();
  expect(canvas.listNodes(id).map(({ data }) => data)).toEqual([{}, {}, { text: 'a' }]);
});

test('a save replaces the files of its node, and of no other', async () => {
  const { id, files } = newProject();
  // The neighbour's id begins with the id of the other node. Looking for names that start with `n`
  // alone would delete its file too; the underscore has to belong to the search.
  const neighbour = await canvas.saveNodeImage(id, 'n1', picture('svg+xml'));
  await canvas.saveNodeImage(id, 'n', picture());
  const { image_path } = await canvas.saveNodeImage(id, 'n', picture('JPEG', 'second'));
  expect(image_path).toMatch(new RegExp(`^canvas/${id}/n_\\d+\\.jpg$`));
  expect([read(image_path), files().length]).toEqual(['second', 2]);

  // The frame without content is left out of the answer and gets no file, but does not make the
  // save fail.
  const frames = [
    { id: 'f0', dataUrl: picture() },
    { id: 'f1', dataUrl: '' },
    { id: 'f2', dataUrl: picture('webp') },
  ];
  expect((await canvas.saveNodeFrames(id, 'n', frames)).map((frame) => frame.id)).toEqual(['f0', 'f2']);
  expect(files()).toEqual([expect.stringMatching(/^n1_\d+\.png$/), 'n_f0.png', 'n_f2.webp']);
  // An empty list is a valid save: it replaces the frames with nothing.
  await canvas.saveNodeFrames(id, 'n', []);
  expect(files().map((name) => `canvas/${id}/${name}`)).toEqual([neighbour.image_path]);
});

test('a replaced file stays for as long as the record of its node names it', async () => {
  const { id, files, addNode } = newProject();
  const node = addNode();
  const first = await canvas.saveNodeImage(id, node, picture());
  canvas.updateNode(node, { data: first });
  // No record ever names this file, so the next save removes it. The first one, still named by the
  // node, has to survive both saves.
  await canvas.saveNodeImage(id, node, picture('webp'));
  const last = await canvas.saveNodeImage(id, node, picture('gif'));
  // The record is written with the old path after a newer picture was saved. The newer file must
  // stay as well, since the record that names it may still be on its way.
  canvas.updateNode(node, { data: { ...first, text: 'saved meanwhile' } });
  const paths = () => files().map((name) => `canvas/${id}/${name}`);
  expect(paths()).toEqual([first.image_path, last.image_path].sort());

  // Only now does the record name the last file, which frees the first. A save of the whole
  // project has to clear up just as `updateNode` does.
  canvas.saveProjectState(id, [{ id: node, position_x: 0, position_y: 0, data: last }]);
  expect(paths()).toEqual([last.image_path]);
  // Asking for the deletion is not enough while the record names the file; emptying the path in
  // the record is what lets it go.
  canvas.deleteNodeImage(id, node);
  expect(paths()).toEqual([last.image_path]);
  canvas.updateNode(node, { data: { image_path: '' } });
  expect(paths()).toEqual([]);
});

test("a save that fails costs nothing, and a node's own file can be its source", async () => {
  const { id, files } = newProject();
  writeFileSync(join(dataDir, '片头.MOV'), 'video');
  const first = await canvas.saveNodeVideo(id, 'n', join(dataDir, '片头.MOV'));
  const before = files();
  // Stands before the bad frame in each list below, so that a save which writes frame by frame
  // would leave this one behind or lose the old files.
  const good = { id: 'f0', dataUrl: picture() };

  await expect(canvas.saveNodeImage(id, 'n', 'data:text/plain;base64,AA==')).rejects.toThrow('Invalid data URL');
  await expect(canvas.saveNodeFrames(id, 'n', [good, { id: 'f1', dataUrl: 'x' }])).rejects.toThrow('Invalid data URL');
  await expect(canvas.saveNodeFrames(id, 'n', [good, { ...good, id: '/../x' }])).rejects.toThrow('Invalid file name');
  // A name of 300 characters passes as a name but is longer than common file systems take, so this
  // save fails at the disk and not at a check of the input.
  await expect(canvas.saveNodeFrames(id, 'n', [good, { ...good, id: 'x'.repeat(300) }])).rejects.toThrow();
  await expect(canvas.saveNodeVideo(id, 'n', join(dataDir, 'gone.mp4'))).rejects.toThrow('源视频文件不存在');
  await expect(canvas.saveNodeVideo(id, 'n', dataDir)).rejects.toThrow(); // a folder cannot be copied
  expect(files()).toEqual(before);

  // The source is the very file that the save replaces, so it must be copied before the old one is
  // removed.
  const again = await canvas.saveNodeVideo(id, 'n', join(dataDir, first.video_path));
  expect([read(again.video_path), files()]).toEqual(['video', [expect.stringMatching(/^n_\d+\.mov$/)]]);
});

test.each([
  { what: 'node', remove: (_project: string, node: string) => canvas.deleteNode(node) },
  { what: 'project', remove: (project: string) => canvas.deleteProject(project) },
])('a deleted $what takes its files along, but no creation, which takes its own later', async ({ what, remove }) => {
  const { id, addNode, files } = newProject();
  const node = addNode();
  const { image_path } = await canvas.saveNodeImage(id, node, picture());
  // Files of creations begin with the node's id like the node's own. Only the id of a record
  // within the name, here with or without a number behind it, tells them apart.
  const [painted, filmed] = [`${node}_painted-${what}.png`, `${node}_filmed-${what}-1.mp4`];
  // The name of a download that is not complete. Its task is still running, so removing the node
  // must not pull the file away from under it.
  const saving = `${node}_coming-${what}.mp4.1a2b3c4d.tmp`;
  for (const name of [painted, filmed, saving]) writeFileSync(join(dataDir, 'canvas', id, name), '');
  const result_path = `canvas/${id}/${painted}`;
  getDatabase()
    .prepare('INSERT INTO image_generations (id, session_id, result_path) VALUES (?, ?, ?)')
    .run(`painted-${what}`, images.createSession().id, result_path);
  const owner = { canvasProjectId: id, canvasNodeId: node };
  videos.syncTask({ task: { id: `filmed-${what}` }, ...owner });
  videos.syncTask({ task: { id: `coming-${what}`, status: 'running' }, ...owner });
  updateDownload(`filmed-${what}`, { local_path: `canvas/${id}/${filmed}`, download_status: 'downloaded' });
  // Both files are entered in the gallery. The uploaded one belongs to the node alone and its item
  // goes along; the painted one has a record that keeps file and item.
  const [uploaded, kept] = [image_path, result_path].map((path) => addToCreation(path)?.id ?? '');
  await canvas.createCharacter(id, { name: '小林' });

  // The second call finds nothing more to delete and answers false instead of throwing.
  expect([await remove(id, node), await remove(id, node)]).toEqual([true, false]);
  expect([files(), getItem(uploaded ?? ''), getItem(kept ?? '')]).toEqual([
    [filmed, painted, saving].sort(),
    null,
    expect.anything(),
  ]);
  // The running task stays in the list of unfinished ones, although its node or project is gone.
  expect(videos.getUnfinishedIds()).toContain(`coming-${what}`);
  expect(canvas.listCharacters(id)).toHaveLength(what === 'node' ? 1 : 0);

  rmSync(join(dataDir, 'canvas', id, saving)); // as the save does at its end
  await images.deleteGeneration(`painted-${what}`);
  expect([files(), getItem(kept ?? '')]).toEqual([[filmed], null]);
  await videos.delete(`filmed-${what}`, true);
  // With the last file the folder of a deleted project disappears too. Where only the node was
  // deleted, the project still exists and keeps its folder.
  expect(existsSync(join(dataDir, 'canvas', id))).toBe(what === 'node');
});

/**
 * Each makes a record that owns the file at the path and answers the function that deletes this
 * record, so that a test can choose the moment.
 */
const CREATIONS = {
  picture: (id: string, path: string) => {
    getDatabase()
      .prepare('INSERT INTO image_generations (id, session_id, result_path) VALUES (?, ?, ?)')
      .run(id, images.createSession().id, path);
    return () => images.deleteGeneration(id);
  },
  video: (id: string, path: string) => {
    videos.syncTask({ task: { id } });
    updateDownload(id, { local_path: path, download_status: 'downloaded' });
    return () => videos.delete(id, true);
  },
};

// Three hold the file: its record, the node whose id is in the name, and a second node that merely
// shows it. The orders let each of them be the last once.
test.each([
  { kind: 'picture', order: ['record', 'maker', 'viewer'] },
  { kind: 'video', order: ['record', 'viewer', 'maker'] },
  { kind: 'picture', order: ['maker', 'record', 'viewer'] },
  { kind: 'video', order: ['viewer', 'maker', 'record'] },
] as const)('a $kind goes with the last that needs it: $order', async ({ kind, order }) => {
  const { id, addNode, files } = newProject();
  const [maker, viewer] = [addNode(), addNode()];
  const creation = `${crypto.randomUUID()}-7`; // looks like a name that was taken
  const result_path = `canvas/${id}/${maker}_${creation}.${kind}`;
  mkdirSync(join(dataDir, 'canvas', id), { recursive: true });
  writeFileSync(join(dataDir, result_path), '');
  for (const card of [maker, viewer]) canvas.updateNode(card, { data: { result_path } });
  // The creation's record is made right here, before the loop; only its removal waits for its
  // step, like those of the nodes.
  const removals = {
    record: CREATIONS[kind](creation, result_path),
    maker: () => canvas.deleteNode(maker),
    viewer: () => canvas.deleteNode(viewer),
  };
  const left = [];
  for (const step of order) {
    await removals[step]();
    left.push(files().length);
  }
  // The file outlives the first two removals, whichever they are, and goes with the third.
  expect(left).toEqual([1, 1, 0]);
});

test('of a card that ran twice, an earlier creation goes with its record, and an earlier cut-out with the card', async () => {
  const { id, addNode, files } = newProject();
  const node = addNode();
  mkdirSync(join(dataDir, 'canvas', id), { recursive: true });
  const [film, cut, shown] = ['film', 'cut', 'shown'].map((name) => `canvas/${id}/${node}_${name}-1.png`);
  // The cut-out has a record of its own as well, but unlike that of the film it does not keep the
  // file once the card is deleted.
  getDatabase()
    .prepare("INSERT INTO matting_tasks (id, canvas_node_id, status) VALUES ('cut-1', ?, 'completed')")
    .run(node);
  const deleteFilm = CREATIONS.video('film', film ?? '');
  // The node names one result after the other and ends with the last. The earlier two stay on the
  // disk though no node names them any more.
  for (const result_path of [film, cut, shown]) {
    writeFileSync(join(dataDir, result_path ?? ''), '');
    canvas.updateNode(node, { data: { result_path } });
  }
  expect(files()).toHaveLength(3);
  await deleteFilm();
  expect(files().map((name) => `canvas/${id}/${name}`)).toEqual([cut, shown]);
  canvas.deleteNode(node);
  expect(files()).toEqual([]);
});

test('a character keeps its picture when a card that shows it goes', async () => {
  const { id, addNode, files } = newProject();
  const card = addNode();
  const { image_path } = await canvas.saveNodeImage(id, card, picture());
  const { ref_image_path } = await canvas.createCharacter(id, { ref_image_path: image_path });
  // From here on the card names the file of the character. Deleting the card must not take it, and
  // the picture saved for the card at first must be gone.
  canvas.updateNode(card, { data: { image_path: ref_image_path } });
  canvas.deleteNode(card);
  expect(files().map((name) => `canvas/${id}/${name}`)).toEqual([ref_image_path]);
});

test('what is still being made for a deleted project leaves no file', async () => {
  const { id, addNode } = newProject();
  const node = addNode();
  await canvas.deleteProject(id);
  // The save starts after the project is gone. It has to fail before it makes the folder anew, or
  // files would be left that belong to no project.
  const frames = canvas.saveNodeFrames(id, node, [{ id: 'f0', dataUrl: picture() }]);
  await expect(frames).rejects.toThrow('画布已删除');
  await expect(canvas.createCharacter(id, { ref_image_path: `canvas/${id}/${node}_1.png` })).rejects.toThrow();
  expect(existsSync(join(dataDir, 'canvas', id))).toBe(false);
});

// Joined to the canvas folder, these ids would lead to that folder itself, to the whole data
// directory and to a neighbouring folder.
test.each(['', '..', '../images'])('the id "%s" deletes no folder', async (id) => {
  for (const folder of ['canvas', 'images']) mkdirSync(join(dataDir, folder), { recursive: true });
  await expect(canvas.deleteProject(id)).rejects.toThrow('Invalid file name');
  expect(readdirSync(dataDir)).toEqual(expect.arrayContaining(['canvas', 'images']));
});

test('cloned characters keep their order and have pictures of their own', async () => {
  const [source, target] = [newProject(), newProject()];
  const { image_path } = await canvas.saveNodeImage(source.id, 'n', picture('gif', 'face'));
  // The picture of this character does not exist. It is cloned all the same, with an empty path.
  await canvas.createCharacter(source.id, { name: '骑士', ref_image_path: 'canvas/gone.png' });
  const { id } = await canvas.createCharacter(source.id, { name: '小林', ref_image_path: image_path });

  const [newest, oldest] = await cloneCharacters(source.id, target.id);
  // The source goes before the pictures are read, so a clone that merely pointed to the old file
  // would fail here.
  await canvas.deleteProject(source.id);
  expect(newest?.old_id).toBe(id);
  expect([read(newest?.ref_image_path ?? ''), oldest?.ref_image_path]).toEqual(['face', '']);
  expect(canvas.listCharacters(target.id).map(({ name }) => name)).toEqual(['小林', '骑士']);
});

test('a duplicate has the settings and edges of its original, and none of its results or files', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {}); // a picture is lost
  const { id } = canvas.createProject({ title: '茶', concurrency: 3, vision_model_id: 'viewer' });
  const add = (type: string, data: object) => canvas.createNode(id, { type, position_x: 1, position_y: 2, data }).id;
  const rewrite = add('aiText', { system_prompt: '', result: '结果', status: 'done' });
  const result = add('text2img', { tier_id: '4k', result_path: 'original/a.png' });
  // The count of 0 becomes the default 4 in the copy, while a detail count of 0 is a real choice
  // and stays. Of the created nodes, the existing one is changed to the id of its copy and the
  // deleted one is dropped.
  add('quickOrchestrator', { count: 0, detail_count: 0, created_node_ids: [result, 'deleted'] });
  const photo = add('refImage', {});
  canvas.updateNode(photo, { data: await canvas.saveNodeImage(id, photo, picture('webp', 'photo')) });
  // This picture stands in the data itself and becomes a file in the copy, whereas the path on the
  // next line leads nowhere and is emptied.
  add('refImage', { image_data: picture('gif', 'pasted') });
  add('refImage', { image_path: 'canvas/gone.png' });
  const face = await canvas.createCharacter(id, { name: '小林' });
  add('characterRef', { character_id: face.id, character_name: '小林', image_path: 'original/c.png' });
  // A reference to a character that no longer exists is cleared with its name and picture. The one
  // above it is pointed at the copied character.
  add('characterRef', { character_id: 'deleted', character_name: '骑士', image_path: 'original/d.png' });
  // A type that is not known is copied too, with its name.
  add('foreign', { name: '不明', status: 'error' });
  canvas.createEdge(id, { source_node_id: rewrite, source_handle: 'a', target_node_id: result, target_handle: 'b' });

  const copy = await canvas.duplicateProject(id);
  expect(copy).toMatchObject({ title: '茶-副本', concurrency: 3, vision_model_id: 'viewer' });
  // The original and its files are deleted before the copy is looked at, so anything still shared
  // between them would show.
  await canvas.deleteProject(id);
  const nodes = canvas.listNodes(copy.id);
  expect(nodes.map(({ data }) => data)).toMatchObject([
    { system_prompt: '', result: '', status: 'idle' },
    { tier_id: '4k', result_path: '' },
    { count: 4, detail_count: 0, instruction: '', created_node_ids: [nodes[1]?.id] },
    { image_path: expect.stringMatching(/webp$/) },
    { image_path: expect.stringMatching(/gif$/) },
    { image_path: '' },
    { character_id: canvas.listCharacters(copy.id)[0]?.id, character_name: '小林' },
    { character_id: '', character_name: '', image_path: '' },
    { name: '不明' },
  ]);
  expect(nodes.slice(3, 5).map(({ data }) => read(data.image_path ?? ''))).toEqual(['photo', 'pasted']);
  const ends = { source_node_id: nodes[0]?.id, source_handle: 'a', target_node_id: nodes[1]?.id, target_handle: 'b' };
  expect(canvas.listEdges(copy.id)).toMatchObject([ends]);
});

test('a copy that fails on its way is removed', async () => {
  const { id, addNode } = newProject();
  addNode();
  const projects = canvas.listProjects();
  // The trigger lets the new project be inserted and stops its first node, so the copy fails
  // halfway. Being temporary, it exists only on this database connection.
  getDatabase().exec(
    "CREATE TEMP TRIGGER full BEFORE INSERT ON canvas_nodes BEGIN SELECT raise(ABORT, '磁盘已满'); END",
  );
  // Runs even if an expectation fails; otherwise the tests after this one could add no nodes.
  onTestFinished(() => void getDatabase().exec('DROP TRIGGER full'));
  await expect(canvas.duplicateProject(id)).rejects.toThrow('磁盘已满');
  expect(canvas.listProjects()).toEqual(projects);
});

test("a character's picture stays when the node that made it goes", async () => {
  const { id, addNode } = newProject();
  const node = addNode();
  const { image_path } = await canvas.saveNodeImage(id, node, picture());
  const { ref_image_path } = await canvas.createCharacter(id, { ref_image_path: image_path });
  canvas.deleteNode(node);
  expect(read(ref_image_path)).toBe('picture');
});

test('frames in portions replace the old ones with the last portion, and not at all when one fails', async () => {
  const { id, files } = newProject();
  // The content of a frame is its own id unless given, which shows below whether each file holds
  // the right picture.
  const save = (frameId: string, hasMore: boolean, dataUrl = picture('png', frameId)) =>
    canvas.saveNodeFrames(id, 'n', [{ id: frameId, dataUrl }], hasMore);
  await save('old', false);
  await save('f0', true);
  // The failing portion also discards `f0`, which was saved before it, and leaves the old frame in
  // place.
  await expect(save('f1', false, 'broken')).rejects.toThrow('Invalid data URL');
  expect(files()).toEqual(['n_old.png']);

  await save('first', true);
  expect(files()).toContain('n_old.png');
  // The last portion answers the frames of the earlier one as well, in their order, and only then
  // is the old frame removed.
  const saved = await save('last', false);
  expect(saved.map((frame) => [frame.id, read(frame.path)])).toEqual([
    ['first', 'first'],
    ['last', 'last'],
  ]);
  expect(files()).toEqual(['n_first.png', 'n_last.png']);

  // Frames whose last portion never comes are cleared away with the node's pictures.
  await save('never finished', true);
  canvas.deleteNodeImage(id, 'n');
  expect(files()).toEqual([]);
});
