/*
 * Picks the System for process.platform; whatever is neither win32 nor darwin gets linux.
 */
import { linux } from './linux';
import { macos } from './macos';
import type { System } from './system';
import { windows } from './windows';

export const system: System = { win32: windows, darwin: macos }[process.platform as string] ?? linux;
