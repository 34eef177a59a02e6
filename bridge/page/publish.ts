// Runs first in every page and publishes its globals.
import type { PageBoot } from '#common/boot';
import { createApi } from './api';
import { connect } from './connection';
import { createPageDesktop } from './desktop';
import { paintTheme, storedTheme } from './scheme';
import { behaveLikeApplication } from './window';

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
