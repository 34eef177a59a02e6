// The two calls that we need of the vendor's library, which signs them and uploads the picture to its storage.
import type { Readable } from 'node:stream';
import type * as Library from '@alicloud/imageseg20191230';
import { DEFAULT_MATTING_ENDPOINT, DEFAULT_MATTING_REGION } from '#common/records/matting';

/** Made for one call; never stored, logged or sent to the pages. */
export interface MattingCredentials {
  access_key_id: string;
  access_key_secret: string;
  endpoint: string;
  region_id: string;
}

/** Each call answers the body of the vendor's reply. */
export interface Vendor {
  segment(image: Readable): Promise<unknown>;
  getJobResult(jobId: string): Promise<unknown>;
}

// The library's types ask for its own classes, of which it reads only the fields.
type Client = typeof Library.default;
type Config = ConstructorParameters<Client>[0];
type RuntimeOptions = Parameters<InstanceType<Client>['getAsyncJobResultWithOptions']>[1];

/** A repeated call would be paid twice. */
const RUNTIME = { readTimeout: 90_000, connectTimeout: 10_000, autoretry: false, maxAttempts: 1 } as RuntimeOptions;

export async function connectVendor(credentials: MattingCredentials): Promise<Vendor> {
  // A CommonJS package: Node.js hands all of its exports over as the default one.
  const library = (await import('@alicloud/imageseg20191230')).default as unknown as typeof Library;
  const client = new library.default({
    accessKeyId: credentials.access_key_id,
    accessKeySecret: credentials.access_key_secret,
    endpoint: credentials.endpoint || DEFAULT_MATTING_ENDPOINT,
    regionId: credentials.region_id || DEFAULT_MATTING_REGION,
  } as Config);
  return {
    async segment(image) {
      const request = new library.SegmentHDCommonImageAdvanceRequest({ imageUrlObject: image });
      return (await client.segmentHDCommonImageAdvance(request, RUNTIME)).body;
    },
    async getJobResult(jobId) {
      const request = new library.GetAsyncJobResultRequest({ jobId });
      return (await client.getAsyncJobResultWithOptions(request, RUNTIME)).body;
    },
  };
}
