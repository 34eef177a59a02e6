// An image service that reads what it receives, and answers what the test has written.
import type { IncomingHttpHeaders, IncomingMessage, ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import type { ModelProviderInput } from '#common/modelProvider';
import { setCloudPermissions } from '#main/cloud/cloudAccount';
import { createModelProvider } from '#main/models/modelProviders';
import { sendJson, startServer } from './httpServer';

export const PICTURE = Buffer.from(
  'iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==',
  'base64',
);
export const SERVICE_KEY = 'sk-0123456789/abcdefghijklmnop';

interface ReceivedRequest {
  path: string;
  headers: IncomingHttpHeaders;
  /** Of the JSON body, or the texts of the form, in their order. */
  fields: Record<string, unknown>;
  files: { name: string; filename: string; type: string; bytes: Buffer }[];
}

export type Reply = (response: ServerResponse, request: ReceivedRequest) => void;

export function json(body: unknown, status = 200): Reply {
  return (response) => sendJson(response, status, body);
}

export function raw(body: string | Buffer, type = 'text/plain', status = 200): Reply {
  return (response) => response.writeHead(status, { 'Content-Type': type }).end(body);
}

/**
 * The shape of a drawn image: `data[0].b64_json` holds PICTURE in Base64.
 */
export const drawn = json({ data: [{ b64_json: PICTURE.toString('base64') }] });

async function receive(request: IncomingMessage): Promise<ReceivedRequest> {
  const received: ReceivedRequest = { path: request.url ?? '', headers: request.headers, fields: {}, files: [] };
  const body = await buffer(request);
  const type = request.headers['content-type'] ?? '';
  // Whatever isn't multipart is taken for JSON, and an empty body counts as `{}`, so a request
  // without a body can be recorded too.
  if (!type.startsWith('multipart/')) return { ...received, fields: JSON.parse(body.toString() || '{}') };
  // `Response` serves as the form parser here. It needs the request's own Content-Type, since that
  // header carries the boundary between the parts.
  for (const [name, part] of await new Response(body, { headers: { 'Content-Type': type } }).formData()) {
    // A text name that comes twice keeps its last value, while files of the same name all stay, as
    // they go into a list.
    if (typeof part === 'string') received.fields[name] = part;
    else
      received.files.push({ name, filename: part.name, type: part.type, bytes: Buffer.from(await part.arrayBuffer()) });
  }
  return received;
}

export async function startImageService() {
  const server = await startServer(async (request, response) => {
    const received = await receive(request);
    // Recorded before it is answered, so a request that `hold` keeps waiting can already be looked
    // at.
    service.requests.push(received);
    // Written replies are used up first, in order. With one in the list, the first request gets it
    // and the second gets `otherwise`, a 418 unless the test has changed it.
    (service.replies.shift() ?? service.otherwise)(response, received);
  });
  const service = {
    ...server,
    requests: [] as ReceivedRequest[],
    /** One for each request to come. */
    replies: [] as Reply[],
    otherwise: json({ error: 'No test expected this request' }, 418),
    /** Lets further requests wait. Each adds a function to the list, which answers it with a picture. */
    hold(): (() => void)[] {
      const held: (() => void)[] = [];
      // Only the fallback is replaced, so replies still in the list go out at once. Calling one
      // function answers one request; later requests are held as well until `otherwise` is set
      // again.
      service.otherwise = (response, request) => held.push(() => drawn(response, request));
      return held;
    },
    // `more` is spread last, so a test can replace any of the preset fields, such as the key.
    addProvider: (more: Partial<ModelProviderInput> = {}) => {
      setCloudPermissions({ allow_custom_provider: true });
      return createModelProvider({
        name: '画师',
        type: 'openai_compatible',
        api_base: server.url,
        api_key: SERVICE_KEY,
        ...more,
      });
    },
  };
  return service;
}

export type ImageService = Awaited<ReturnType<typeof startImageService>>;
