/*
 * Brings four stores into one shape, so that a single piece of interface can offer all their
 * lists. Each list carries the draft field that its chosen values belong to, and a text for when
 * it has no entries.
 */
import { computed } from 'vue';
import { useSkillStore } from '#views/agents/function-skills/skills';
import { useMcpStore } from '#views/agents/mcp/mcps';
import { usePromptSkillStore } from '#views/agents/prompt-skills/promptSkills';
import { useKnowledgeStore } from '#views/knowledge/knowledgeStore';

const toEntry = ({ id, name }: { id: string; name: string }) => ({ value: id, label: name });

/** What can be chosen for the next messages, list by list, each with its field of the draft. */
export function useToolLists() {
  // The stores are fetched once, but their lists are read inside the computed value, so a change
  // in one of them rebuilds the entries.
  const knowledge = useKnowledgeStore();
  const skills = useSkillStore();
  const promptSkills = usePromptSkillStore();
  const mcps = useMcpStore();
  // The constant assertion keeps the field names as literal types, so they can serve as keys of a
  // draft.
  return computed(
    () =>
      [
        { field: 'tempKbIds', label: '知识库', entries: knowledge.categories.map(toEntry), none: '无可用分类' },
        { field: 'tempSkillIds', label: '小工具', entries: skills.userSkills.map(toEntry), none: '无可用小工具' },
        {
          field: 'tempPromptSkillDirs',
          label: 'Skills',
          entries: promptSkills.skills.map(({ dirName, name }) => ({ value: dirName, label: name })),
          none: '无可用Skills',
        },
        { field: 'tempMcpIds', label: 'MCP', entries: mcps.servers.map(toEntry), none: '无可用MCP' },
      ] as const,
  );
}
