/*
 * Holds the prompt skills in a shared Pinia store. Changes go to the back end first and reach the
 * list only after it has answered, so a rejected call leaves the list as it was. Reading a skill's
 * content, the folder or the market does not touch the list.
 */
import { defineStore } from 'pinia';
import { useLoadedList } from '#shell/stores/recordList';

/** The prompt skills. Their folder names identify them. */
export const usePromptSkillStore = defineStore('promptSkills', () => {
  const { records: skills, loading, load: fetchSkills } = useLoadedList(() => api.promptSkill.invoke('list'));

  async function toggleSkill(dirName: string, enabled: boolean) {
    await api.promptSkill.invoke('toggle', dirName, enabled);
    skills.value = skills.value.map((skill) => (skill.dirName === dirName ? { ...skill, enabled } : skill));
  }

  async function deleteSkill(dirName: string) {
    await api.promptSkill.invoke('delete', dirName);
    skills.value = skills.value.filter((skill) => skill.dirName !== dirName);
  }

  async function createSkill(name: string, description: string, content: string) {
    const skill = await api.promptSkill.invoke('create', name, description, content);
    // A new skill goes to the end, where it stays until the next fetch brings the back end's own
    // order.
    skills.value = [...skills.value, skill];
    return skill;
  }

  async function installFromUrl(url: string) {
    const result = await api.promptSkill.invoke('installFromUrl', url);
    // The list is loaded again before this returns, so the caller finds the new skill in it. A
    // refused installation does not throw: callers must look at success.
    if (result.success) await fetchSkills();
    return result;
  }

  return {
    skills,
    loading,
    fetchSkills,
    toggleSkill,
    deleteSkill,
    createSkill,
    installFromUrl,
    getContent: (dirName: string) => api.promptSkill.invoke('getContent', dirName),
    getSkillsDir: () => api.promptSkill.invoke('getDir'),
    searchMarket: (keyword: string) => api.promptSkill.invoke('searchMarket', keyword),
  };
});
