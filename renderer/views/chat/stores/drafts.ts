import { reactive } from 'vue';
import type { ChatAttachment } from '../../../../common/chat';

/** What the user has prepared in a conversation and not sent yet. The choices hold for every message while they stay. */
export interface ChatDraft {
  inputText: string;
  attachments: ChatAttachment[];
  tempKbIds: string[];
  tempSkillIds: string[];
  tempMcpIds: string[];
  tempPromptSkillDirs: string[];
}

export const emptyChatDraft = (): ChatDraft =>
  reactive({
    inputText: '',
    attachments: [],
    tempKbIds: [],
    tempSkillIds: [],
    tempMcpIds: [],
    tempPromptSkillDirs: [],
  });
