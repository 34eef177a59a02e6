/*
 * Keeps the personas in a shared Pinia store, built on useRecordList: the back-end calls go in,
 * and the records with their loading flag and methods come out under persona names.
 */
import { defineStore } from 'pinia';
import type { PersonaInput } from '#common/records/persona';
import { useRecordList } from '#shell/stores/recordList';

/** The personas, newest first. */
export const usePersonaStore = defineStore('personas', () => {
  const list = useRecordList({
    list: () => api.persona.invoke('list'),
    create: (data: PersonaInput) => api.persona.invoke('create', data),
    // Takes any part of the fields, whereas create needs a complete PersonaInput.
    update: (id, data: Partial<PersonaInput>) => api.persona.invoke('update', id, data),
    delete: (id) => api.persona.invoke('delete', id),
  });
  return {
    personas: list.records,
    loading: list.loading,
    fetchPersonas: list.load,
    createPersona: list.create,
    updatePersona: list.update,
    deletePersona: list.remove,
  };
});
