/*
 * Writes the fixed XML that surrounds the slides of a presentation: a slide master, a blank
 * layout, a notes master and a theme, with no shapes in the masters or the layout. Both masters
 * map colour names to the slots of the theme, and whatever includes MASTER_COLOURS takes over that
 * mapping. Nothing here depends on the pages, so the functions take no arguments and give the same
 * XML each time.
 */
import { declare, XML_DECLARATION } from './xml';

/** What every shape tree begins with. */
export const TREE_HEADER =
  '<p:nvGrpSpPr><p:cNvPr id="1" name=""/><p:cNvGrpSpPr/><p:nvPr/></p:nvGrpSpPr>' +
  '<p:grpSpPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="0" cy="0"/><a:chOff x="0" y="0"/><a:chExt cx="0" cy="0"/></a:xfrm></p:grpSpPr>';

export const MASTER_COLOURS = '<p:clrMapOvr><a:masterClrMapping/></p:clrMapOvr>';

const EMPTY_TREE = `<p:spTree>${TREE_HEADER}</p:spTree>`;

const ACCENTS = ['accent1', 'accent2', 'accent3', 'accent4', 'accent5', 'accent6', 'hlink', 'folHlink'];

/**
 * Backgrounds come from the light slots and texts from the dark ones, while accents and links map
 * to themselves, as in accent1="accent1".
 */
const COLOUR_MAP = `<p:clrMap bg1="lt1" tx1="dk1" bg2="lt2" tx2="dk2" ${ACCENTS.map((slot) => `${slot}="${slot}"`).join(' ')}/>`;

/**
 * rId1 has to be the layout in the master's relationships. The layout's id is one above the
 * master's 2147483648 in the presentation part, as both kinds share one range and must differ.
 */
export function slideMasterXml(): string {
  return (
    `${XML_DECLARATION}<p:sldMaster ${declare('a', 'r', 'p')}><p:cSld>${EMPTY_TREE}</p:cSld>${COLOUR_MAP}` +
    '<p:sldLayoutIdLst><p:sldLayoutId id="2147483649" r:id="rId1"/></p:sldLayoutIdLst></p:sldMaster>'
  );
}

export function slideLayoutXml(): string {
  return (
    `${XML_DECLARATION}<p:sldLayout ${declare('a', 'r', 'p')} type="blank">` +
    `<p:cSld name="Blank">${EMPTY_TREE}</p:cSld>${MASTER_COLOURS}</p:sldLayout>`
  );
}

export function notesMasterXml(): string {
  return `${XML_DECLARATION}<p:notesMaster ${declare('a', 'r', 'p')}><p:cSld>${EMPTY_TREE}</p:cSld>${COLOUR_MAP}</p:notesMaster>`;
}

/**
 * The keys become element names in the order written here, and the schema fixes that order, so
 * entries must not be moved.
 */
const THEME_COLOURS = {
  dk1: '<a:sysClr val="windowText" lastClr="000000"/>',
  lt1: '<a:sysClr val="window" lastClr="FFFFFF"/>',
  dk2: '<a:srgbClr val="44546A"/>',
  lt2: '<a:srgbClr val="E7E6E6"/>',
  accent1: '<a:srgbClr val="4472C4"/>',
  accent2: '<a:srgbClr val="ED7D31"/>',
  accent3: '<a:srgbClr val="A5A5A5"/>',
  accent4: '<a:srgbClr val="FFC000"/>',
  accent5: '<a:srgbClr val="5B9BD5"/>',
  accent6: '<a:srgbClr val="70AD47"/>',
  hlink: '<a:srgbClr val="0563C1"/>',
  folHlink: '<a:srgbClr val="954F72"/>',
};

export function themeXml(): string {
  const colours = Object.entries(THEME_COLOURS).map(([slot, colour]) => `<a:${slot}>${colour}</a:${slot}>`);
  const font = (latin: string) => `<a:latin typeface="${latin}"/><a:ea typeface=""/><a:cs typeface=""/>`;
  // phClr stands for the colour that the shape using the style brings along. Each style list needs
  // at least three entries, hence the repeats and the three line widths: 0.5, 1 and 1.5 points at
  // 12700 units a point.
  const fill = '<a:solidFill><a:schemeClr val="phClr"/></a:solidFill>';
  const lines = [6350, 12700, 19050].map((width) => `<a:ln w="${width}">${fill}</a:ln>`);
  return (
    `${XML_DECLARATION}<a:theme ${declare('a')} name="Office Theme"><a:themeElements>` +
    `<a:clrScheme name="Office">${colours.join('')}</a:clrScheme>` +
    `<a:fontScheme name="Office"><a:majorFont>${font('Calibri Light')}</a:majorFont>` +
    `<a:minorFont>${font('Calibri')}</a:minorFont></a:fontScheme>` +
    `<a:fmtScheme name="Office"><a:fillStyleLst>${fill.repeat(3)}</a:fillStyleLst>` +
    `<a:lnStyleLst>${lines.join('')}</a:lnStyleLst>` +
    `<a:effectStyleLst>${'<a:effectStyle><a:effectLst/></a:effectStyle>'.repeat(3)}</a:effectStyleLst>` +
    `<a:bgFillStyleLst>${fill.repeat(3)}</a:bgFillStyleLst></a:fmtScheme></a:themeElements></a:theme>`
  );
}
