// Sets up, builds and runs the application, with the stand-in cloud beside it in development.
import { setUp } from './setup.mjs';

setUp();
const { build } = await import('./build.mjs');
await build();
await import('../build/main/start.js');
