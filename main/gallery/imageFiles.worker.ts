import { parentPort, workerData } from 'node:worker_threads';
import { findMissing, scanFolder } from './imageFiles.js';

const jobs = { scanFolder, findMissing };
export type FileJobs = typeof jobs;

const { name, args } = workerData as { name: keyof FileJobs; args: never[] };
parentPort?.postMessage((jobs[name] as (...all: never[]) => unknown)(...args));
