import { MASTER_COLOURS, TREE_HEADER } from './skeleton';
import { declare, XML_DECLARATION, xmlEsc } from './xml';

/** A size in English Metric Units, the whole numbers in which a presentation measures. */
export interface SlideSize {
  cx: number;
  cy: number;
}

export const EMU_PER_PIXEL = 9525;

/** The size of a notes page, its margins, and how high the slide on it may be. */
export const NOTES_PAGE: SlideSize = { cx: 6858000, cy: 9144000 };
const NOTES_MARGIN = 685800;
const NOTES_GAP = 228600;
const NOTES_SLIDE_HEIGHT = 3886200;

/** Without a size of its own, programs write notes so large that two minutes of talk leave the page. */
const NOTES_STYLE = '<a:lstStyle><a:lvl1pPr marL="0" indent="0"><a:defRPr sz="1200"/></a:lvl1pPr></a:lstStyle>';

function frame(x: number, y: number, { cx, cy }: SlideSize): string {
  return (
    `<p:spPr><a:xfrm><a:off x="${x}" y="${y}"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm>` +
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr>'
  );
}

/** The place where Office looks for vector pictures; other programs take the blip's own. */
const vectorPicture = (pictureId: string) =>
  '<a:extLst><a:ext uri="{96DAC541-7B7A-43D3-8B79-37D633B846F1}">' +
  `<asvg:svgBlip xmlns:asvg="http://schemas.microsoft.com/office/drawing/2016/SVG/main" r:embed="${pictureId}"/>` +
  '</a:ext></a:extLst>';

/** A slide that holds nothing but its page's picture. A pixel more on each side keeps the slide's own ground from showing. */
export function slideXml(page: number, pictureId: string, { cx, cy }: SlideSize): string {
  const size = { cx: cx + 2 * EMU_PER_PIXEL, cy: cy + 2 * EMU_PER_PIXEL };
  return (
    `${XML_DECLARATION}<p:sld ${declare('a', 'r', 'p')}><p:cSld><p:spTree>${TREE_HEADER}<p:pic>` +
    `<p:nvPicPr><p:cNvPr id="2" name="SVG Image ${page}"/>` +
    '<p:cNvPicPr><a:picLocks noChangeAspect="1"/></p:cNvPicPr><p:nvPr/></p:nvPicPr>' +
    `<p:blipFill><a:blip r:embed="${pictureId}">${vectorPicture(pictureId)}</a:blip><a:stretch><a:fillRect/></a:stretch></p:blipFill>` +
    `${frame(-EMU_PER_PIXEL, -EMU_PER_PIXEL, size)}</p:pic></p:spTree></p:cSld>${MASTER_COLOURS}</p:sld>`
  );
}

/** A notes page with its slide above and the notes below. */
export function notesSlideXml(text: string, { cx, cy }: SlideSize): string {
  const width = NOTES_PAGE.cx - 2 * NOTES_MARGIN;
  const scale = Math.min(width / cx, NOTES_SLIDE_HEIGHT / cy);
  const slide = { cx: Math.round(cx * scale), cy: Math.round(cy * scale) };
  const notesTop = NOTES_MARGIN + slide.cy + NOTES_GAP;
  const notes = { cx: width, cy: NOTES_PAGE.cy - NOTES_MARGIN - notesTop };
  const paragraphs = text
    .split('\n')
    .map((line) =>
      line.trim()
        ? `<a:p><a:r><a:rPr lang="zh-CN" dirty="0"/><a:t>${xmlEsc(line)}</a:t></a:r></a:p>`
        : '<a:p><a:endParaRPr lang="zh-CN" dirty="0"/></a:p>',
    );
  return (
    `${XML_DECLARATION}<p:notes ${declare('a', 'r', 'p')}><p:cSld><p:spTree>${TREE_HEADER}` +
    '<p:sp><p:nvSpPr><p:cNvPr id="2" name="Slide Image Placeholder 1"/>' +
    '<p:cNvSpPr><a:spLocks noGrp="1" noRot="1" noChangeAspect="1"/></p:cNvSpPr>' +
    '<p:nvPr><p:ph type="sldImg"/></p:nvPr></p:nvSpPr>' +
    `${frame(Math.round((NOTES_PAGE.cx - slide.cx) / 2), NOTES_MARGIN, slide)}</p:sp>` +
    '<p:sp><p:nvSpPr><p:cNvPr id="3" name="Notes Placeholder 2"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr>' +
    '<p:nvPr><p:ph type="body" idx="1"/></p:nvPr></p:nvSpPr>' +
    `${frame(NOTES_MARGIN, notesTop, notes)}<p:txBody><a:bodyPr/>${NOTES_STYLE}${paragraphs.join('')}</p:txBody></p:sp>` +
    `</p:spTree></p:cSld>${MASTER_COLOURS}</p:notes>`
  );
}
