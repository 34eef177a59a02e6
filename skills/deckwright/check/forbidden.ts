import { propertyOf } from '../finalize/styles';
import { attributesOf, tagsOf } from '../finalize/svg';
import { hasCentredParts } from './centredText';

interface Rule {
  message: string;
  isBroken(page: string): boolean;
}

const forbid = (pattern: RegExp, message: string): Rule => ({ message, isBroken: (page) => pattern.test(page) });

const PAINTS = ['fill', 'stroke', 'color', 'stop-color', 'flood-color', 'lighting-color'];
/** The colours that every program reads; any other turns black or vanishes outside of browsers. */
const COLOUR = /^(?:#(?:[\da-f]{3}){1,2}|rgb\((?:\s*[\d.]+%?\s*[,)]){3}|(?!transparent$)[a-z]+|url\(#.*)$/i;

function hasOtherColour(page: string): boolean {
  for (const { start, end } of tagsOf(page)) {
    const attributes = attributesOf(page.slice(start, end));
    const colours = PAINTS.map((name) => propertyOf(attributes, name)?.trim());
    if (colours.some((colour) => colour && !COLOUR.test(colour) && !/^rgba/i.test(colour))) return true;
  }
  return false;
}

/** What a page may not hold, since it gets lost or breaks in a presentation; comments count like any other text. */
export const FORBIDDEN_FEATURES: readonly Rule[] = [
  {
    message: 'clip-path is only allowed on <image> elements',
    isBroken: (page) =>
      /<clippath/i.test(page) && /<(?!image[\s/>])[a-z][^\s/>]*\s(?:[^>]*\s)?clip-path\s*=/i.test(page),
  },
  forbid(/<mask/i, 'Detected forbidden <mask> element (PPT does not support SVG masks)'),
  forbid(/<style/i, 'Detected forbidden <style> element (use inline attributes instead)'),
  forbid(/\bclass\s*=/, 'Detected forbidden class attribute (use inline styles instead)'),
  {
    message: 'Detected id attribute used with <style>',
    isBroken: (page) => /<style/i.test(page) && /\bid\s*=/.test(page),
  },
  forbid(/<\?xml-stylesheet\b/i, 'Detected forbidden xml-stylesheet'),
  forbid(/<link[^>]*rel\s*=\s*["']stylesheet["']/i, 'Detected forbidden <link rel="stylesheet">'),
  forbid(/@import\s/i, 'Detected forbidden @import'),
  forbid(/<foreignobject/i, 'Detected forbidden <foreignObject> element (use <tspan> for manual line breaks)'),
  {
    message: 'Detected forbidden <symbol> + <use> complex usage',
    isBroken: (page) => /<symbol/i.test(page) && /<use\b/i.test(page),
  },
  {
    message: 'Detected marker reference without <marker> definition',
    isBroken: (page) => /\bmarker-(?:start|end)\s*=\s*["']url\(#/i.test(page) && !/<marker/i.test(page),
  },
  forbid(/<textpath/i, 'Detected forbidden <textPath> element'),
  forbid(/@font-face/i, 'Detected forbidden @font-face'),
  forbid(/<animate/i, 'Detected forbidden SMIL animation element'),
  forbid(/<set\b/i, 'Detected forbidden SMIL <set> element'),
  forbid(/<script/i, 'Detected forbidden <script> element'),
  forbid(/\bon\w+\s*=/, 'Detected forbidden event attributes (e.g., onclick)'),
  forbid(/<iframe/i, 'Detected <iframe> element'),
  forbid(/rgba\s*\(/i, 'Detected forbidden rgba() color (use fill-opacity/stroke-opacity instead)'),
  {
    message: 'Detected forbidden color (use #RRGGBB, with fill-opacity/stroke-opacity or none for transparency)',
    isBroken: hasOtherColour,
  },
  forbid(/<g[^>]*\sopacity\s*=/i, 'Detected forbidden <g opacity>'),
  forbid(/<image[^>]*\sopacity\s*=/i, 'Detected forbidden <image opacity>'),
  {
    message:
      'Detected <tspan> within a centred or right-aligned line (parts may overlap: left-align the line, or leave the tspan out)',
    isBroken: hasCentredParts,
  },
];
