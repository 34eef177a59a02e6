// Runs the stand-in cloud alone. Its address is the first line of the output, so set-up and build report elsewhere.
import { installPackages } from './setup.mjs';

const { log } = console;
console.log = console.error;
installPackages();
const { build } = await import('./build.mjs');
await build(['cloud']);
console.log = log;
await import('../build/cloud/cli.js');
