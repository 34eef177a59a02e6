// Every event that the back end pushes to pages, with its payload.

import type {
  AppendedChatMessage,
  ChatStreamEvent,
  ChatTurnEnd,
  ConversationTitleUpdate,
  ToolApprovalRequest,
} from '../chat';
import type { BackupProgressEvent } from '../installation/backup';
import type { MigrationProgress } from '../installation/migration';
import type { UpdateAvailableEvent, UpdateDownloadedEvent, UpdateProgressEvent } from '../installation/updates';
import type { ImageGenProgressEvent } from '../records/imageGeneration';
import type { VectorizeProgress } from '../records/knowledge';
import type { MattingProgressEvent } from '../records/matting';
import type { VideoGeneration } from '../records/videoGeneration';

/**
 * Ties each event name to one payload type, so that `push` in `AskingWindow` can take the name as
 * a key and have the compiler demand the matching payload. The map exists only as types: nothing
 * checks a payload at run time, so a changed entry must suit sender and listener alike. Most
 * payloads are objects, but `chat:toolApprovalEnded` and `updater:error` carry a bare string.
 * `updater:not-available` carries nothing, yet `push` still requires its second argument, an
 * explicit `undefined`.
 */
export interface PushEvents {
  'backup:progress': BackupProgressEvent;
  'backup:autoEnded': { failure?: string };
  'chat:stream': ChatStreamEvent;
  'chat:turnEnded': ChatTurnEnd;
  'chat:toolApproval': ToolApprovalRequest;
  /** Names a request that was answered, or is no longer of interest. */
  'chat:toolApprovalEnded': string;
  'chat:titleUpdated': ConversationTitleUpdate;
  'chat:appendMessage': AppendedChatMessage;
  'cloud:tokenUpdated': { token: string };
  'cloud:authExpired': { reason: string };
  'imageGen:progress': ImageGenProgressEvent;
  'matting:progress': MattingProgressEvent;
  'migration:progress': MigrationProgress;
  'updater:available': UpdateAvailableEvent;
  'updater:not-available': undefined;
  'updater:progress': UpdateProgressEvent;
  'updater:downloaded': UpdateDownloadedEvent;
  'updater:error': string;
  'videoGen:updated': VideoGeneration;
  'videoGen:deleted': { id: string };
  'vectorize:progress': VectorizeProgress;
}
