import { mkdirSync } from 'node:fs';
import { getConversation, workspacePath } from '#main/records/conversations';

/** The folder of a conversation, made when it is missing; not for a conversation that has been deleted. */
export function getWorkspaceDir(conversationId: string): string {
  const path = workspacePath(conversationId);
  if (getConversation(conversationId)) mkdirSync(path, { recursive: true });
  return path;
}
