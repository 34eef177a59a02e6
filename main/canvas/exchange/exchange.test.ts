/*
 * Checks the way of a project out to a file object and back, the refusal of malformed files, and
 * the replies of an export through the save dialog. The tests share one temporary data folder, so
 * the tables of projects and model providers are emptied before each. Small builders supply valid
 * services, nodes and files, and a test states only what differs. Most tests call exportProjects
 * and importProjects directly; the last goes through the canvas operation with a fake dialog and
 * writes real files.
 */
import { mkdirSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import type { NodeData } from '#common/records/canvas';
import type { Desktop } from '#desktop/interface';
import { provideDesktop } from '#main/core/desktop';
import { getDatabase } from '#main/core/store/database';
import { createModelProvider } from '#main/models/modelProviders';
import { useTemporaryUserData } from '#main/testing/userData';
import { createTestWindow } from '#main/testing/window';
import { canvasOperations as canvas } from '../operations';
import { exportProjects } from './exportProjects';
import { importProjects } from './importProjects';

const dataDir = useTemporaryUserData();
// `void` makes the hook return nothing; vitest would take a returned function for a cleanup step.
beforeEach(() => void getDatabase().exec('DELETE FROM canvas_projects; DELETE FROM model_providers'));

const addService = (name: string, models: string[]) =>
  createModelProvider({ name, models, type: 'openai', api_base: 'http://host', api_key: '' }).id;
const node = (type: string, data?: NodeData) => ({ type, position_x: 1, position_y: 2, data });
/**
 * The given fields are spread last, so `{ edges: undefined }` overrides the empty list and yields
 * a project without edges.
 */
const fileOf = (...projects: object[]) => ({
  schemaVersion: 1,
  projects: projects.map((project) => ({ title: '茶', nodes: [], edges: [], ...project })),
});

test('a project comes back with its settings and edges, without results, and with its models found by name', () => {
  const { id } = canvas.createProject({
    title: '茶',
    concurrency: 3,
    text_provider_id: addService('自建', ['chat']),
    text_model_id: 'chat',
    image_provider_id: addService('画室', ['flux']),
    image_model_id: 'flux',
  });
  const text = canvas.createNode(id, node('textInput', { text: '壶' }));
  // `size` is a setting and must survive; `status` and `result_path` come from a run and must not.
  const picture = canvas.createNode(id, node('text2img', { size: '3:2', status: 'done', result_path: 'canvas/a.png' }));
  // "deleted" matches no node, so the export skips it and writes the places 0 and 1 for the other
  // two.
  canvas.createNode(id, node('quickOrchestrator', { created_node_ids: ['deleted', text.id, picture.id] }));
  const handles = { source_handle: 'output', target_handle: 'text-input' };
  canvas.createEdge(id, { source_node_id: text.id, target_node_id: picture.id, ...handles });
  const file = exportProjects([id, 'deleted meanwhile'], '1.0.0');
  // No result path, no status, and nothing that starts like a UUID: eight hex digits and a hyphen.
  expect(JSON.stringify(file)).not.toMatch(/canvas\/a|status|[0-9a-f]{8}-/);

  // The services are replaced by new ones with new ids, so only names can match. Two are called
  // "自建" and both offer "chat"; the first is expected to win. "画室" is not created again, so its
  // service and model are reported as unmatched.
  getDatabase().exec('DELETE FROM model_providers');
  const service = addService('自建', ['other', 'chat']);
  addService('自建', ['chat']);
  const { newProjectIds, unmatched } = importProjects(file);
  const [copy = ''] = newProjectIds;
  expect(unmatched).toEqual([
    { project: '茶', field: 'image_provider', name: '画室' },
    { project: '茶', field: 'image_model', name: 'flux' },
  ]);
  expect(canvas.getProject(copy)).toMatchObject({
    title: '茶 (导入)',
    concurrency: 3,
    text_provider_id: service,
    text_model_id: 'chat',
    image_model_id: '',
  });
  // The nodes come back in the order of the file, which is what lets the places 0 and 1 turn into
  // the new ids.
  const [from, to, plan] = canvas.listNodes(copy);
  expect(plan?.data.created_node_ids).toEqual([from?.id, to?.id]);
  expect(to?.data).toEqual({ size: '3:2', status: 'idle', generation_id: '', result_path: '' });
  expect(canvas.listEdges(copy)).toMatchObject([{ source_node_id: from?.id, target_node_id: to?.id, ...handles }]);
  // "茶 (导入)" is taken by the import above, so two more projects of the same title in one file get
  // 2 and 3.
  expect(importProjects(fileOf({}, {})).newProjectTitles).toEqual(['茶 (导入 2)', '茶 (导入 3)']);
});

test('a foreign file can name no file of this computer, and its odd values do no harm', () => {
  const secret = '../../.ssh/id_rsa';
  const paths = {
    image_path: secret,
    result_path: secret,
    video_path: secret,
    frames: [{ id: 'f0', time: 0, path: secret }],
  };
  // "constructor" is a name that plain objects inherit, so looking up a type must not mistake it
  // for a known one. Unknown types are still imported: five types give five nodes.
  const nodes = ['matting', 'refImage', 'aiVideo', 'videoFrames', 'constructor'].map((type) => node(type, paths));
  const edge = { source_node_index: 0, target_node_index: 1, source_handle: 'output', target_handle: 'input' };
  // Only the last edge is usable. The others are null, point at place 9 where there are five
  // nodes, or lack a handle; they are skipped without ending the import.
  const edges = [null, { ...edge, target_node_index: 9 }, { ...edge, source_handle: undefined }, edge];
  const [id = ''] = importProjects(fileOf({ nodes, edges, concurrency: 'many', system_prompt: {} })).newProjectIds;
  expect(canvas.listNodes(id)).toHaveLength(5);
  expect(JSON.stringify(canvas.listNodes(id))).not.toContain(secret);
  expect(canvas.listEdges(id)).toHaveLength(1);
  expect(canvas.getProject(id)).toMatchObject({ concurrency: 1, system_prompt: '' });
});

test('settings that a card could not show are left out of an import', () => {
  // The odd data is spread over the finished node, past the type that the builder's parameter
  // demands. A size of 5 is dropped because a new node's size is no number. In the rows, null goes
  // and a missing text becomes "". An object in place of the list passes the `typeof` comparison,
  // as arrays are objects too, and then ends as an empty list.
  const nodes = [
    { ...node('text2img'), data: { size: 5, tier_id: '4k' } },
    { ...node('promptSlice'), data: { rows: [null, { id: 'a', text: '壶' }, { id: 'b' }] } },
    { ...node('promptSlice'), data: { rows: { id: 'a' } } },
  ];
  const [id = ''] = importProjects(fileOf({ nodes })).newProjectIds;
  expect(canvas.listNodes(id).map(({ data }) => data)).toEqual([
    { tier_id: '4k', status: 'idle', generation_id: '', result_path: '' },
    {
      rows: [
        { id: 'a', text: '壶' },
        { id: 'b', text: '' },
      ],
    },
    { rows: [] },
  ]);
});

// Where projects are given through `fileOf`, the first is valid and the second is not. That shows
// that the whole file is checked before the first project is created.
test.each([
  { file: [], reason: '文件格式错误' },
  { file: { schemaVersion: 2 }, reason: '不支持的版本: 2 (当前支持 v1)' },
  { file: { schemaVersion: 1 }, reason: '缺少 projects 数组' },
  { file: { schemaVersion: 1, projects: [null] }, reason: '项目缺少 title 字段' },
  { file: fileOf({}, { edges: undefined }), reason: '项目缺少 edges 数组' },
  { file: fileOf({}, { nodes: [node('textInput'), 7] }), reason: '节点缺少 type 字段' },
  { file: fileOf({}, { nodes: [{ ...node('textInput'), position_y: '2' }] }), reason: '节点缺少有效的位置' },
])('"$reason" ends an import, and nothing was created', ({ file, reason }) => {
  expect(() => importProjects(file)).toThrow(reason);
  expect(canvas.listProjects()).toEqual([]);
});

test('an export answers what became of it, and leaves nothing half written', async () => {
  const folder = join(dataDir, 'exports');
  // A folder with the name of the target file makes the write fail.
  mkdirSync(join(folder, 'taken'), { recursive: true });
  const proposed: unknown[] = [];
  // An empty name plays the user who cancels the dialog.
  const exportTo = (name: string, ids: string[]) => {
    const showSaveDialog: Desktop['showSaveDialog'] = async (_window, { defaultPath }) => {
      proposed.push(defaultPath);
      return { canceled: !name, filePath: name && join(folder, name) };
    };
    provideDesktop({ showSaveDialog } as Desktop);
    return canvas.exportProjects(createTestWindow(), ids);
  };
  const { id } = canvas.createProject({ text_provider_id: 'cloud:default', text_model_id: 'chat#@线路' });

  // Refused before the dialog opens, so it adds nothing to `proposed`. The first two entries there
  // come from the cancelled export of one id and from the export of two.
  expect(await exportTo('a.json', [])).toEqual({ success: false, error: '未选中项目' });
  expect(await exportTo('', [id])).toEqual({ success: false, canceled: true });
  expect(await exportTo('a.json', [id, 'gone'])).toMatchObject({ success: true, projectCount: 1 });
  expect(await exportTo('taken', [id])).toEqual({ success: false, error: expect.stringMatching(/./) });
  expect(proposed.slice(0, 2).join()).toMatch(/^画布-\d{8}\.tkcanvas\.json,画布-2个-\d{8}\.tkcanvas\.json$/);
  // The failed export has left no partial or temporary file beside the good one.
  expect(readdirSync(folder).sort()).toEqual(['a.json', 'taken']);
  expect(readFileSync(join(folder, 'a.json'), 'utf8')).toContain('"text_model_name": ""');
});
