// Draws the letters "TR" as build/icon.png, under the folder that it is run from. A build ships it in place of the mark.
import { writeFile } from './common.mjs';
import { installPackages } from './setup.mjs';

const GROUND = '#F27638';

const ICON = `<svg xmlns="http://www.w3.org/2000/svg" width="256" height="256">
  <rect width="256" height="256" rx="48" fill="${GROUND}"/>
  <path fill="#fff" d="M53 68h68v20H97v100H77V88H53z"/>
  <path fill="#fff" d="M131 68h48l20 18v36l-16 15 20 51h-22l-19-48h-11v48h-20z"/>
  <path fill="${GROUND}" d="M151 88h21l7 7v18l-7 7h-21z"/>
</svg>`;

installPackages();
const { default: sharp } = await import('sharp');
const png = await sharp(Buffer.from(ICON)).png().toBuffer();
writeFile('build/icon.png', png);
console.log('PNG done:', png.length, 'bytes');
