// Serves the widgets page: npx vite -c e2e/widgets/vite.config.ts
import { fileURLToPath } from 'node:url';
import tailwindcss from '@tailwindcss/vite';
import vue from '@vitejs/plugin-vue';
import { defineConfig, type Plugin, type PreviewServer, type ViteDevServer } from 'vite';

/** In place of the stored files: a picture whose colour and shape follow from its path, and 404 for "missing". */
function servePictures({ middlewares }: ViteDevServer | PreviewServer) {
  // Mounted under '/file', the handler sees `request.url` without that prefix, as "/?p=…", so
  // `URL` needs a base to parse it. A request without `p` counts as the empty path.
  middlewares.use('/file', (request, response) => {
    const path = new URL(request.url ?? '', 'http://localhost').searchParams.get('p') ?? '';
    if (path.includes('missing')) {
      response.writeHead(404).end('Not found');
      return;
    }
    response.setHeader('Content-Type', 'image/svg+xml');
    // The same path gives the same picture on every run. For "a" the sum is 97 * 37 = 3589, so the
    // hue is 3589 % 360 = 349, and 349 % 3 = 1 picks 800 by 1200.
    const hue = [...path].reduce((sum, letter) => sum + letter.charCodeAt(0) * 37, 0) % 360;
    const [width, height] = [
      [1200, 800],
      [800, 1200],
      [1000, 1000],
    ][hue % 3] as [number, number];
    response.end(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">
      <rect width="100%" height="100%" fill="hsl(${hue} 35% 84%)"/><rect y="70%" width="100%" height="30%" fill="hsl(${hue} 25% 70%)"/>
      <circle cx="50%" cy="60%" r="20%" fill="hsl(${(hue + 160) % 360} 45% 45%)"/></svg>`);
  });
}

/**
 * Both hooks add the handler ahead of Vite's own middlewares, so '/file' is answered before Vite
 * looks for a page or module.
 */
const pictures: Plugin = {
  name: 'pictures',
  configureServer: servePictures,
  configurePreviewServer: servePictures,
};

export default defineConfig({
  root: fileURLToPath(new URL('.', import.meta.url)),
  plugins: [vue(), tailwindcss(), pictures],
  server: { host: '127.0.0.1' },
  preview: { host: '127.0.0.1' },
  cacheDir: fileURLToPath(new URL('../../node_modules/.vite-widgets', import.meta.url)),
});
