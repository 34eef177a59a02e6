// Runs first in every page and publishes its globals.
import type { PageBoot } from '../../common/boot.js';
import { createApi } from './api.js';
import { connect } from './connection.js';
import { createPageDesktop } from './desktop.js';
import { paintTheme, storedTheme } from './scheme.js';
import { behaveLikeApplication } from './window.js';

export function publish(boot: PageBoot) {
  paintTheme(storedTheme());
  const connection = connect(
    {
      prompt: (text, proposed) => prompt(text, proposed),
      async writeClipboardImage(png) {
        const image = new Blob([png as Uint8Array<ArrayBuffer>], { type: 'image/png' });
        await navigator.clipboard.write([new ClipboardItem({ 'image/png': image })]);
      },
    },
    boot.instance,
  );
  Object.assign(globalThis, {
    desktop: createPageDesktop(connection, boot),
    api: createApi(connection),
    runtimeConfig: boot.runtimeConfig,
  });
  if (boot.kind === 'window') behaveLikeApplication(connection);
}
