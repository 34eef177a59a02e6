import { type ShallowRef, shallowRef } from 'vue';
import { useNewest } from './newest';

/** The list with a record in its new state; an answer of null means that the record no longer exists. */
export function withUpdated<T extends { id: string }>(list: T[], id: string, updated: T | null): T[] {
  return list.flatMap((record) => (record.id === id ? (updated ?? []) : record));
}

/** A list as the back end last gave it. */
export function useLoadedList<Row>(list: () => Promise<Row[]>) {
  const records = shallowRef<Row[]>([]);
  const { loading, run } = useNewest();

  async function load() {
    await run(list(), (listed) => {
      records.value = listed;
    });
  }

  return { records, loading, load };
}

interface RecordOperations<Row, Input, Update> {
  create(data: Input): Promise<Row>;
  update(id: string, data: Update): Promise<Row | null>;
  delete(id: string): Promise<unknown>;
}

/** Changes records and keeps their list in step. A new one comes first, unless it belongs `atEnd`. */
export function recordChanges<Row extends { id: string }, Input, Update>(
  records: ShallowRef<Row[]>,
  operations: RecordOperations<Row, Input, Update>,
  { atEnd = false } = {},
) {
  async function create(data: Input) {
    const record = await operations.create(data);
    records.value = atEnd ? [...records.value, record] : [record, ...records.value];
    return record;
  }

  async function update(id: string, data: Update) {
    const record = await operations.update(id, data);
    records.value = withUpdated(records.value, id, record);
    return record;
  }

  async function remove(id: string) {
    await operations.delete(id);
    records.value = records.value.filter((record) => record.id !== id);
  }

  return { create, update, remove };
}

/** The records of one kind, newest first, kept in step with every change made here. */
export function useRecordList<Row extends { id: string }, Input, Update>(
  operations: RecordOperations<Row, Input, Update> & { list(): Promise<Row[]> },
) {
  const list = useLoadedList(operations.list);
  return { ...list, ...recordChanges(list.records, operations) };
}
