import { computed, onScopeDispose, shallowRef } from 'vue';
import { withoutKeys } from '#common/canvasNodeTypes';
import type { NodeData } from '#common/records/canvas';
import { tellFailure } from '#shell/tellFailure';
import { executeSingleNode } from '../../engine/runs';
import { type CardData, useOpenProject } from './cardContext';

type Key = keyof NodeData;

/** How a card reads, changes and runs its node. */
export function useCard(props: { data: CardData }) {
  const open = useOpenProject();
  /** What the user changed and the store has not got yet. It stays here when a save fails, and goes with the next. */
  const edits = shallowRef<NodeData>({});

  function read<K extends Key>(key: K): NodeData[K] {
    return key in edits.value ? edits.value[key] : props.data[key];
  }

  /** Stores these changes with all that is still kept here. A key that is set to `undefined` is removed. */
  async function store(changes: NodeData = {}): Promise<void> {
    const sent = { ...edits.value, ...changes };
    const keys = Object.keys(sent) as Key[];
    edits.value = sent;
    await open.patchNodeData(
      props.data.nodeId,
      sent,
      keys.filter((key) => sent[key] === undefined),
    );
    edits.value = withoutKeys(
      edits.value,
      keys.filter((key) => edits.value[key] === sent[key]),
    );
  }

  /** So that a run never works with an older text than the one on the card */
  async function storeKept() {
    if (Object.keys(edits.value).length) await store();
  }
  open.drafts.add(storeKept);
  onScopeDispose(() => open.drafts.delete(storeKept));

  /** Answers whether all is stored; the user has been told if not. */
  async function save(changes?: NodeData): Promise<boolean> {
    try {
      await store(changes);
      return true;
    } catch (error) {
      tellFailure('保存失败')(error);
      return false;
    }
  }

  /** One key for `v-model`: it follows the store, and saves each change. */
  function field<K extends Key>(key: K, fallback: NonNullable<NodeData[K]>) {
    return computed({ get: () => read(key) ?? fallback, set: (value) => void save({ [key]: value }) });
  }

  /** Runs the node alone, with the settings that are on screen and these changes. */
  async function run(changes?: NodeData) {
    if (await save(changes)) await executeSingleNode(open, props.data.nodeId).catch(tellFailure('执行失败'));
  }

  return { open, read, save, field, run };
}
