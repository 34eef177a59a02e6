/*
 * Runs as a worker thread that puts one question to the paths in workerData, blocking on each, and
 * posts a single array of answers in the same order.
 */
import { statSync } from 'node:fs';
import { parentPort, workerData } from 'node:worker_threads';
import { probeImage } from './probeImage';

/** What may not be looked at is not gone. */
function isGone(path: string): boolean {
  try {
    return !statSync(path, { throwIfNoEntry: false });
  } catch {
    return false;
  }
}

const questions = { probeImage, isGone };
export type FileQuestions = typeof questions;

const { question, paths } = workerData as { question: keyof FileQuestions; paths: string[] };
parentPort?.postMessage(paths.map((path) => questions[question](path)));
