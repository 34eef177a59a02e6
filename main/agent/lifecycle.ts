import { registerBackgroundWork } from '#main/core/gate';
import { onLatePicture } from '#main/image/resumePictures';
import { provideTurnCancel } from '#main/records/turns';
import { stopAllMcpServers } from './mcp/mcpProcesses';
import { restBundledSkills } from './prompt-skills/promptSkills';
import { appendLateImage } from './tools/imageGenTool';
import { cancelTurnsAndWait } from './turn/runningTurns';

/** Called once at start: deletions, moves of the data directory and the quit steps end the turns that they concern. */
export function connectTurns(): void {
  provideTurnCancel(cancelTurnsAndWait);
  onLatePicture(appendLateImage);
  registerBackgroundWork({ pause: () => cancelTurnsAndWait() });
  registerBackgroundWork({ pause: stopAllMcpServers }); // after the turns that may be using them
  registerBackgroundWork({ pause: restBundledSkills });
}
