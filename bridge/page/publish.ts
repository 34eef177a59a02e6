// Runs first in every page and publishes its globals.
import { LOGIN_SECRET, type PageBoot } from '#common/protocol/boot';
import { createApi } from './api';
import { connect } from './connection';
import { createPageDesktop } from './desktop';
import { showKeptFrame } from './keptFrame';
import { paintTheme, storedTheme } from './scheme';
import { behaveLikeApplication } from './window';

/**
 * Paints before it connects, so that the first picture waits for no socket. The desktop and the
 * API share one connection, and all three globals must be set before page code reads them, as
 * `keepFrame` does with `runtimeConfig`.
 */
export function publish(boot: PageBoot) {
  paintTheme(storedTheme());
  if (boot.secrets[LOGIN_SECRET] && !location.hash) showKeptFrame(); // any other page has another frame, or none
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
  // A tab stays the browser's own, with its keys, menu and links.
  if (boot.kind === 'window') behaveLikeApplication(connection);
}
