import { MASTER_COLOURS, TREE_HEADER } from './skeleton';
import { declare, XML_DECLARATION, xmlEsc } from './xml';

/** A size in English Metric Units, the whole numbers in which a presentation measures. */
export interface SlideSize {
  cx: number;
  cy: number;
}

/** A slide that holds nothing but its page's picture, as large as the slide. */
export function slideXml(page: number, pictureId: string, { cx, cy }: SlideSize): string {
  return (
    `${XML_DECLARATION}<p:sld ${declare('a', 'r', 'p')}><p:cSld><p:spTree>${TREE_HEADER}<p:pic>` +
    `<p:nvPicPr><p:cNvPr id="2" name="SVG Image ${page}"/>` +
    '<p:cNvPicPr><a:picLocks noChangeAspect="1"/></p:cNvPicPr><p:nvPr/></p:nvPicPr>' +
    `<p:blipFill><a:blip r:embed="${pictureId}"/><a:stretch><a:fillRect/></a:stretch></p:blipFill>` +
    `<p:spPr><a:xfrm><a:off x="0" y="0"/><a:ext cx="${cx}" cy="${cy}"/></a:xfrm>` +
    '<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></p:spPr>' +
    `</p:pic></p:spTree></p:cSld>${MASTER_COLOURS}</p:sld>`
  );
}

export function notesSlideXml(text: string): string {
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
    '<p:nvPr><p:ph type="sldImg"/></p:nvPr></p:nvSpPr><p:spPr/></p:sp>' +
    '<p:sp><p:nvSpPr><p:cNvPr id="3" name="Notes Placeholder 2"/><p:cNvSpPr><a:spLocks noGrp="1"/></p:cNvSpPr>' +
    '<p:nvPr><p:ph type="body" idx="1"/></p:nvPr></p:nvSpPr><p:spPr/>' +
    `<p:txBody><a:bodyPr/><a:lstStyle/>${paragraphs.join('')}</p:txBody></p:sp>` +
    `</p:spTree></p:cSld>${MASTER_COLOURS}</p:notes>`
  );
}
