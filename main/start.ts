// The entry point of the back end: the order of start and quit.
import { applicationRoot } from './core/application.js';

console.log(`Trellisk, ${applicationRoot()}`);
