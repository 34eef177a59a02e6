// Every event that the back end pushes to pages, with its payload.
import type { ChatStreamEvent } from './chat.js';

export interface PushEvents {
  'chat:stream': ChatStreamEvent;
  'cloud:tokenUpdated': { token: string };
  'cloud:authExpired': { reason: string };
}
