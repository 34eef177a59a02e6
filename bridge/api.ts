// The page API as the pages see it. Names, arguments and results come from the back end's own functions.
import type { PushEvents } from '#common/protocol/events';
import type { Group, PageArgs, PageCall } from '#common/protocol/operations';
import type { Operations } from '#main/operations';

/**
 * Has no keys, so every lookup of a name in it fails and Member falls to its unserved branch.
 */
type None = Record<never, never>;
/**
 * A namespace the back end lacks becomes None instead of a type error, so this interface still
 * compiles and only calls to the absent operations don't.
 */
type Served<Namespace extends string> = Namespace extends keyof Operations ? Operations[Namespace] : None;

/** A member for one operation; while nothing serves that operation, no call of it compiles. */
type Member<Namespace extends string, Name extends string> = Name extends keyof Served<Namespace>
  ? PageCall<Served<Namespace>[Name]>
  : (unserved: never) => Promise<never>;

/**
 * Takes its arguments from the back end's operation but answers nothing, so the page can't wait
 * for it or learn of a failure. For a name that isn't served the arguments are never, and no call
 * compiles.
 */
type OneWay<Name extends string> = (
  ...args: Name extends keyof Served<'window'> ? PageArgs<Served<'window'>[Name]> : never
) => void;

/**
 * An event missing from PushEvents gives its listener a payload of type never.
 */
type Payload<Event extends string> = Event extends keyof PushEvents ? PushEvents[Event] : never;
/** Answers a function that removes exactly this listener. */
type Subscribe<Event extends string> = (listener: (payload: Payload<Event>) => void) => () => void;
/** The listener stays until the group's `off` member removes all of them. */
type Listen<Event extends string> = (listener: (payload: Payload<Event>) => void) => void;
/**
 * Takes no listener, so one part of a page can't use it to drop its own listener and leave the
 * others in place.
 */
type RemoveAll = () => void;

/**
 * Passes on a namespace as a whole: an operation added to the back end's type reaches the page's
 * type without a change here.
 */
type Forwarding<Namespace extends string> = Group<Served<Namespace>>;

/**
 * Groups come in two kinds. Those built on Forwarding follow the back end's namespace, with event
 * members added by hand; the others list each member, so a new operation stays out of them until
 * it is named here. Renaming an operation that is listed by name turns its member into one that
 * can't be called.
 */
export interface PageApi {
  model: Forwarding<'model'>;
  persona: Forwarding<'persona'>;
  knowledge: Forwarding<'knowledge'>;
  bot: Forwarding<'bot'>;
  /**
   * Mixes both ways of listening: a Subscribe member hands back its own removal, while a Listen
   * member relies on the matching off member. onStream has both, and offStream takes no account of
   * who subscribed.
   */
  chat: Forwarding<'chat'> & {
    onStream: Subscribe<'chat:stream'>;
    offStream: RemoveAll;
    onTurnEnded: Subscribe<'chat:turnEnded'>;
    onTitleUpdated: Listen<'chat:titleUpdated'>;
    offTitleUpdated: RemoveAll;
    onToolApproval: Listen<'chat:toolApproval'>;
    offToolApproval: RemoveAll;
    onToolApprovalEnded: Subscribe<'chat:toolApprovalEnded'>;
    onAppendMessage: Listen<'chat:appendMessage'>;
    offAppendMessage: RemoveAll;
  };
  skill: Forwarding<'skill'>;
  mcp: Forwarding<'mcp'>;
  promptSkill: Forwarding<'promptSkill'>;
  settings: Forwarding<'settings'>;
  llm: Forwarding<'llm'>;
  /**
   * These two operations are named on top of the forwarded group, so they remain members, though
   * not callable ones, even when the namespace doesn't serve them.
   */
  vectorize: Forwarding<'vectorize'> & {
    checkModelMismatch: Member<'vectorize', 'checkModelMismatch'>;
    reembedAll: Member<'vectorize', 'reembedAll'>;
    onProgress: Listen<'vectorize:progress'>;
    offProgress: RemoveAll;
  };
  usage: Forwarding<'usage'>;
  promptPreset: Forwarding<'promptPreset'>;
  imageGen: Forwarding<'imageGen'> & { onProgress: Subscribe<'imageGen:progress'>; offProgress: RemoveAll };
  canvas: Forwarding<'canvas'>;
  gallery: Forwarding<'gallery'>;
  creativeTemplate: Forwarding<'creativeTemplate'>;
  matting: Forwarding<'matting'> & { onProgress: Subscribe<'matting:progress'> };
  videoGen: Forwarding<'videoGen'> & {
    onUpdated: Subscribe<'videoGen:updated'>;
    onDeleted: Subscribe<'videoGen:deleted'>;
  };
  /**
   * Listed one by one, and drawn from three namespaces of the back end: cloud, cloudInspiration
   * and cloudVideo.
   */
  cloud: {
    setToken: Member<'cloud', 'setToken'>;
    getToken: Member<'cloud', 'getToken'>;
    setPermissions: Member<'cloud', 'setPermissions'>;
    getDeviceId: Member<'cloud', 'getDeviceId'>;
    setEmbeddingModels: Member<'cloud', 'setEmbeddingModels'>;
    setModels: Member<'cloud', 'setModels'>;
    setPreferredEmbeddingModel: Member<'cloud', 'setPreferredEmbeddingModel'>;
    getEmbeddingState: Member<'cloud', 'getEmbeddingState'>;
    /**
     * The page's name differs from the operation's, upload in cloudInspiration, so a search for
     * one won't find the other.
     */
    uploadInspiration: Member<'cloudInspiration', 'upload'>;
    downloadVideo: Member<'cloudVideo', 'download'>;
    onTokenUpdated: Subscribe<'cloud:tokenUpdated'>;
    onAuthExpired: Subscribe<'cloud:authExpired'>;
  };
  clipboard: { writeImage: Member<'clipboard', 'writeImage'> };
  updater: {
    scheduleFirstCheck: Member<'updater', 'scheduleFirstCheck'>;
    check: Member<'updater', 'check'>;
    download: Member<'updater', 'download'>;
    install: Member<'updater', 'install'>;
    getVersion: Member<'updater', 'getVersion'>;
    onAvailable: Listen<'updater:available'>;
    /**
     * Written out because this listener gets no payload, which Listen would always give it.
     */
    onNotAvailable: (listener: () => void) => void;
    onProgress: Listen<'updater:progress'>;
    onDownloaded: Listen<'updater:downloaded'>;
    onError: Listen<'updater:error'>;
    /**
     * The one removal for the whole group; there is none for a single event, so a page that calls
     * it gives up all its updater listeners.
     */
    offAll: RemoveAll;
  };
  backup: Forwarding<'backup'> & {
    onProgress: Listen<'backup:progress'>;
    offProgress: RemoveAll;
    onAutoEnded: Listen<'backup:autoEnded'>;
  };
  /**
   * Only these operations are typed for the page; anything else the namespace serves doesn't show
   * up here.
   */
  dataDir: {
    get: Member<'dataDir', 'get'>;
    isFirstLaunch: Member<'dataDir', 'isFirstLaunch'>;
    isActivated: Member<'dataDir', 'isActivated'>;
    missing: Member<'dataDir', 'missing'>;
    keepStandIn: Member<'dataDir', 'keepStandIn'>;
    init: Member<'dataDir', 'init'>;
    set: Member<'dataDir', 'set'>;
    pick: Member<'dataDir', 'pick'>;
  };
  migration: {
    check: Member<'migration', 'check'>;
    start: Member<'migration', 'start'>;
    deleteOld: Member<'migration', 'deleteOld'>;
    skip: Member<'migration', 'skip'>;
    abandon: Member<'migration', 'abandon'>;
    onProgress: Listen<'migration:progress'>;
    offProgress: RemoveAll;
  };
  app: { relaunch: Member<'app', 'relaunch'> };
  dialog: { openFile: Member<'dialog', 'openFile'> };
  shell: {
    openPath: Member<'shell', 'openPath'>;
    showItemInFolder: Member<'shell', 'showItemInFolder'>;
    openExternal: Member<'shell', 'openExternal'>;
  };
  /**
   * The only group made of one-way members: each call is sent off and returns at once with nothing
   * to await.
   */
  window: {
    minimize: OneWay<'minimize'>;
    maximize: OneWay<'maximize'>;
    close: OneWay<'close'>;
    setTitleBarOverlay: OneWay<'setTitleBarOverlay'>;
  };
}
