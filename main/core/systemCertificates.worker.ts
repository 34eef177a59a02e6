/*
 * Posts the system's CA certificates to the parent thread, or undefined where Node.js lacks the
 * call.
 */
import * as tls from 'node:tls';
import { parentPort } from 'node:worker_threads';
import type { NewerTls } from './certificates';

const { getCACertificates }: NewerTls = tls;
parentPort?.postMessage(getCACertificates?.('system'));
