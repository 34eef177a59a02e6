// Every event that the back end pushes to pages, with its payload.
import type { ChatStreamEvent } from './chat.js';
import type { MigrationProgress } from './migration.js';

export interface PushEvents {
  'chat:stream': ChatStreamEvent;
  'cloud:tokenUpdated': { token: string };
  'cloud:authExpired': { reason: string };
  'migration:progress': MigrationProgress;
}
