// What the bridge's script gives real pages. No back end runs here; a test puts its own answers in.
Object.assign(globalThis, {
  runtimeConfig: { appName: '', apiDomain: '', oemProjectKey: '' },
  desktop: { platform: 'linux', secrets: { get: async () => null, set: async () => {}, remove: async () => {} } },
  api: {},
});
