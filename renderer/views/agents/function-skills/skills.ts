import { defineStore } from 'pinia';
import { computed } from 'vue';
import type { SkillExportEntry, SkillInput, SkillUpdate } from '#common/records/skill';
import { useRecordList } from '#shell/stores/recordList';

/** Tools that every agent has by itself; function skills of these names are never offered for choice. */
const CORE_TOOL_NAMES = ['file_ops', 'run_command', 'image_gen'];

/** The function skills: built-in ones first, then the newest. */
export const useSkillStore = defineStore('skills', () => {
  const list = useRecordList({
    list: () => api.skill.invoke('list'),
    create: (data: SkillInput) => api.skill.invoke('create', data),
    update: (id, data: SkillUpdate) => api.skill.invoke('update', id, data),
    delete: (id) => api.skill.invoke('delete', id),
  });

  /** Those that the user can give to an agent or to a message. */
  const userSkills = computed(() =>
    list.records.value.filter((skill) => !CORE_TOOL_NAMES.includes(skill.function_def.name ?? '')),
  );

  /** What can be exported can be imported; a file may also hold anything else, which the back end lists as refused. */
  async function importSkills(entries: Partial<SkillExportEntry>[]) {
    const result = await api.skill.invoke('import', entries);
    list.records.value = [...result.created, ...list.records.value];
    return result;
  }

  return {
    skills: list.records,
    userSkills,
    loading: list.loading,
    fetchSkills: list.load,
    createSkill: list.create,
    updateSkill: list.update,
    deleteSkill: list.remove,
    fetchPresets: () => api.skill.invoke('presets'),
    testSkill: (implementation: string, argsJson: string) => api.skill.invoke('test', implementation, argsJson),
    exportSkills: (ids: string[]) => api.skill.invoke('export', ids),
    importSkills,
  };
});
