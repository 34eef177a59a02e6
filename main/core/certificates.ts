// Where HTTPS is inspected, in offices and by antivirus programs, the certificate that stands for all others is known to
// the system only. The browser trusts it, and so must the back end.
import { once } from 'node:events';
import * as tls from 'node:tls';
import { Worker } from 'node:worker_threads';
import { workerFile } from './installation/application';

/** Node.js 20 has neither of the two functions. */
export type NewerTls = typeof tls & {
  getCACertificates?(kind: 'default' | 'system'): string[];
  setDefaultCACertificates?(certificates: string[]): void;
};

/** Node's own list serves alone until the system's has been read, which may take long on macOS. */
export async function trustSystemCertificates(): Promise<void> {
  const { getCACertificates, setDefaultCACertificates }: NewerTls = tls;
  if (!getCACertificates || !setDefaultCACertificates) return;
  try {
    const [ofSystem]: string[][] = await once(new Worker(workerFile('systemCertificates')), 'message');
    setDefaultCACertificates([...getCACertificates('default'), ...(ofSystem ?? [])]);
  } catch (error) {
    console.warn("Reading the system's certificates failed:", error);
  }
}
