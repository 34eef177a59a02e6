import { registerBackgroundWork } from '../core/gate.js';
import { provideTurnCancel } from '../records/turns.js';
import { stopAllMcpServers } from './mcpProcesses.js';
import { restBundledSkills } from './promptSkills.js';
import { cancelTurnsAndWait } from './runningTurns.js';

/** Called once at start: deletions, moves of the data directory and the quit steps end the turns that they concern. */
export function connectTurns(): void {
  provideTurnCancel(cancelTurnsAndWait);
  registerBackgroundWork({ pause: () => cancelTurnsAndWait() });
  registerBackgroundWork({ pause: stopAllMcpServers }); // after the turns that may be using them
  registerBackgroundWork({ pause: restBundledSkills });
}
