import { reactive } from 'vue';
import type { ChatAttachment } from '#common/chat';

/** What the user has prepared in a conversation and not sent yet. The choices hold for every message while they stay. */
export interface ChatDraft {
  inputText: string;
  attachments: ChatAttachment[];
  /** How many additions are under way */
  adding: number;
  tempKbIds: string[];
  tempSkillIds: string[];
  tempMcpIds: string[];
  tempPromptSkillDirs: string[];
}

export const emptyChatDraft = (): ChatDraft =>
  reactive({
    inputText: '',
    attachments: [],
    adding: 0,
    tempKbIds: [],
    tempSkillIds: [],
    tempMcpIds: [],
    tempPromptSkillDirs: [],
  });
