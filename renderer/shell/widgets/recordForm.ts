import { shallowRef } from 'vue';

/** The one form of a page that lists records: closed, for a new record, or for one of them. */
export function useRecordForm<Row extends { id: string }>() {
  /** Each opening has a key, and so a form of its own, whatever the one before held. */
  const form = shallowRef<{ key: number; record?: Row }>();
  let lastKey = 0;

  function openForm(record?: Row) {
    form.value = { key: ++lastKey, record };
  }

  function closeForm() {
    form.value = undefined;
  }

  /** What is typed for a record that has been deleted can still be saved, as a new one. */
  function forgetRecord(id: string) {
    if (form.value?.record?.id === id) form.value = { key: form.value.key };
  }

  return { form, openForm, closeForm, forgetRecord };
}
