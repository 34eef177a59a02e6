import { linux } from './linux.js';
import { macos } from './macos.js';
import type { System } from './system.js';
import { windows } from './windows.js';

export const system: System = { win32: windows, darwin: macos }[process.platform as string] ?? linux;
