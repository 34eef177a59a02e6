// Where the requests of the window's pages lead.
import type { Session } from './devtools';

export interface RequestOptions {
  /** The origin of our own pages. */
  origin: string;
  /** The host whose answers pages may read although they come from another origin. */
  cloudHost: string;
  openExternal(address: string): void;
  /** The server's address of a stored file, for a `local-file:` address that an element uses as it is. */
  serverAddressOf(localFile: string): string;
}

interface PausedRequest {
  requestId: string;
  request: { url: string; method: string };
  responseStatusCode?: number;
  responseErrorReason?: string;
  responseHeaders?: { name: string; value: string }[];
}

const READABLE_ANYWHERE = [
  { name: 'Access-Control-Allow-Origin', value: '*' },
  { name: 'Access-Control-Allow-Methods', value: '*' },
  {
    name: 'Access-Control-Allow-Headers',
    value: '*, Authorization, Content-Type, Range, X-OEM-Project-Key, X-Device-Id',
  },
];

export function createRequestRules({ origin, cloudHost, openExternal, serverAddressOf }: RequestOptions) {
  function answerFromCloud(devTools: Session, { requestId, request, ...answer }: PausedRequest) {
    if (answer.responseErrorReason) {
      return devTools.send('Fetch.failRequest', { requestId, errorReason: answer.responseErrorReason });
    }
    const others = (answer.responseHeaders ?? []).filter(({ name }) => !/^access-control-/i.test(name));
    const responseHeaders = [...others, ...READABLE_ANYWHERE];
    if (request.method === 'OPTIONS') {
      return devTools.send('Fetch.fulfillRequest', { requestId, responseCode: 204, responseHeaders });
    }
    return devTools.send('Fetch.continueResponse', {
      requestId,
      responseCode: answer.responseStatusCode,
      responseHeaders,
    });
  }

  return {
    /** Stored files lead to our server; answers of the cloud get headers that let pages read them. */
    async watchBrowser(devTools: Session): Promise<void> {
      devTools.on('Fetch.requestPaused', (paused: PausedRequest) => {
        const { url } = paused.request;
        const answered = url.startsWith('local-file:')
          ? devTools.send('Fetch.fulfillRequest', {
              requestId: paused.requestId,
              responseCode: 307,
              responseHeaders: [{ name: 'Location', value: origin + serverAddressOf(url) }],
            })
          : answerFromCloud(devTools, paused);
        answered.catch(() => {});
      });
      const answersOfCloud = { urlPattern: `*://${cloudHost}/*`, requestStage: 'Response' };
      await devTools.send('Fetch.enable', {
        patterns: [{ urlPattern: 'local-file:*' }, ...(cloudHost ? [answersOfCloud] : [])],
      });
    },

    /** The window never leaves our pages: other addresses open in the system's browser. */
    async keepOnPage(session: Session): Promise<void> {
      session.on('Fetch.requestPaused', ({ requestId, request: { url } }: PausedRequest) => {
        const isOurs = url.startsWith(`${origin}/`) || url.startsWith('blob:');
        if (!isOurs && /^https?:/.test(url)) openExternal(url);
        const answered = isOurs
          ? session.send('Fetch.continueRequest', { requestId })
          : // An empty answer leaves the page as it is; a failed request would show an error page under the foreign name.
            session.send('Fetch.fulfillRequest', { requestId, responseCode: 204 });
        answered.catch(() => {});
      });
      await session.send('Fetch.enable', { patterns: [{ urlPattern: '*', resourceType: 'Document' }] });
    },

    /** For a window that must not stay: settles once its address is known, and opened in the system's browser. */
    async sendOutside(session: Session): Promise<void> {
      const asked = new Promise<void>((resolve) => {
        session.on('Fetch.requestPaused', ({ request: { url } }: PausedRequest) => {
          if (/^https?:/.test(url) && !url.startsWith(`${origin}/`)) openExternal(url);
          resolve();
        });
      });
      await session.send('Fetch.enable', { patterns: [{ urlPattern: '*' }] });
      await asked;
    },
  };
}
