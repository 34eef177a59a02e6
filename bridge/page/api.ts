import type { PageApi } from '../api';
import type { Connection } from './connection';

/** Each namespace with each of its members. The channel carries any operation; which calls compile is the API's business. */
type Members = { [Namespace in keyof PageApi]: Record<keyof PageApi[Namespace], unknown> };

export function createApi({ call, sendOneWay, listen, removeListeners }: Connection): PageApi {
  const request =
    (channel: string) =>
    (...args: unknown[]) =>
      call(channel, args);
  const invoke =
    (namespace: string) =>
    (operation: string, ...args: unknown[]) =>
      call(`${namespace}:${operation}`, args);
  const oneWay =
    (channel: string) =>
    (...args: unknown[]) =>
      sendOneWay(channel, args);
  const on = (event: string) => (listener: (payload: unknown) => void) => listen(event, (payload) => listener(payload));
  const add = (event: string) => (listener: (payload: unknown) => void) => void on(event)(listener);
  const off =
    (...events: string[]) =>
    () =>
      events.forEach(removeListeners);
  const requests = <Name extends string>(namespace: string, ...names: Name[]) =>
    Object.fromEntries(names.map((name) => [name, request(`${namespace}:${name}`)])) as Record<Name, unknown>;

  const api: Members = {
    model: { invoke: invoke('model') },
    persona: { invoke: invoke('persona') },
    knowledge: { invoke: invoke('knowledge') },
    bot: { invoke: invoke('bot') },
    chat: {
      invoke: invoke('chat'),
      onStream: on('chat:stream'),
      offStream: off('chat:stream'),
      onTurnEnded: on('chat:turnEnded'),
      onTitleUpdated: add('chat:titleUpdated'),
      offTitleUpdated: off('chat:titleUpdated'),
      onToolApproval: add('chat:toolApproval'),
      offToolApproval: off('chat:toolApproval'),
      onToolApprovalEnded: on('chat:toolApprovalEnded'),
      onAppendMessage: add('chat:appendMessage'),
      offAppendMessage: off('chat:appendMessage'),
    },
    skill: { invoke: invoke('skill') },
    mcp: { invoke: invoke('mcp') },
    promptSkill: { invoke: invoke('promptSkill') },
    settings: { invoke: invoke('settings') },
    llm: { invoke: invoke('llm') },
    vectorize: {
      invoke: invoke('vectorize'),
      checkModelMismatch: () => call('vectorize:checkModelMismatch', []),
      reembedAll: () => call('vectorize:reembedAll', []),
      onProgress: add('vectorize:progress'),
      offProgress: off('vectorize:progress'),
    },
    usage: { invoke: invoke('usage') },
    promptPreset: { invoke: invoke('promptPreset') },
    imageGen: {
      invoke: invoke('imageGen'),
      onProgress: on('imageGen:progress'),
      offProgress: off('imageGen:progress'),
    },
    canvas: { invoke: invoke('canvas') },
    gallery: { invoke: invoke('gallery') },
    creativeTemplate: { invoke: invoke('creativeTemplate') },
    matting: { invoke: invoke('matting'), onProgress: on('matting:progress') },
    videoGen: {
      invoke: invoke('videoGen'),
      onUpdated: on('videoGen:updated'),
      onDeleted: on('videoGen:deleted'),
    },
    cloud: {
      ...requests('cloud', 'setToken', 'getToken', 'setPermissions', 'getDeviceId', 'setEmbeddingModels', 'setModels'),
      ...requests('cloud', 'setPreferredEmbeddingModel', 'getEmbeddingState'),
      uploadInspiration: request('cloudInspiration:upload'),
      downloadVideo: request('cloudVideo:download'),
      onTokenUpdated: on('cloud:tokenUpdated'),
      onAuthExpired: on('cloud:authExpired'),
    },
    clipboard: requests('clipboard', 'writeImage'),
    updater: {
      ...requests('updater', 'scheduleFirstCheck', 'check', 'download', 'install', 'getVersion'),
      onAvailable: add('updater:available'),
      onNotAvailable: (listener: () => void) => void listen('updater:not-available', () => listener()),
      onProgress: add('updater:progress'),
      onDownloaded: (listener: (payload: unknown) => void) =>
        void listen('updater:downloaded', (payload) => listener(payload ?? {})),
      onError: add('updater:error'),
      offAll: off(
        'updater:available',
        'updater:not-available',
        'updater:progress',
        'updater:downloaded',
        'updater:error',
      ),
    },
    backup: {
      invoke: invoke('backup'),
      onProgress: add('backup:progress'),
      offProgress: off('backup:progress'),
      onAutoEnded: add('backup:autoEnded'),
    },
    dataDir: requests(
      'dataDir',
      'get',
      'isFirstLaunch',
      'isActivated',
      'missing',
      'keepStandIn',
      'init',
      'set',
      'pick',
    ),
    migration: {
      ...requests('migration', 'check', 'start', 'deleteOld', 'skip', 'abandon'),
      onProgress: add('migration:progress'),
      offProgress: off('migration:progress'),
    },
    app: requests('app', 'relaunch'),
    dialog: requests('dialog', 'openFile'),
    shell: requests('shell', 'openPath', 'showItemInFolder', 'openExternal'),
    window: {
      minimize: oneWay('window:minimize'),
      maximize: oneWay('window:maximize'),
      close: oneWay('window:close'),
      setTitleBarOverlay: oneWay('window:setTitleBarOverlay'),
    },
  };
  return api as PageApi;
}
