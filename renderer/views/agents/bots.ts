/*
 * Keeps the agents in a shared Pinia store. It hands the four back-end calls to useRecordList and
 * gives out the records, loading flag and methods that come back under names of its own.
 */
import { defineStore } from 'pinia';
import type { BotInput, BotUpdate } from '#common/records/bot';
import { useRecordList } from '#shell/stores/recordList';

/** The agents, newest first. */
export const useBotStore = defineStore('bots', () => {
  const list = useRecordList({
    list: () => api.bot.invoke('list'),
    create: (data: BotInput) => api.bot.invoke('create', data),
    update: (id, data: BotUpdate) => api.bot.invoke('update', id, data),
    delete: (id) => api.bot.invoke('delete', id),
  });
  return {
    bots: list.records,
    loading: list.loading,
    fetchBots: list.load,
    createBot: list.create,
    updateBot: list.update,
    deleteBot: list.remove,
  };
});
