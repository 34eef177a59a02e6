/*
 * Builds the list of named parts that make up a .pptx package: one master, layout and theme, then
 * for each page its SVG, its slide and, where there are notes, a notes slide. Parts refer to each
 * other by rId numbers that relationshipsXml gives by position, so the order of a relationship
 * list must agree with the ids written into the XML. The loop over the pages has to run before the
 * content types are written, because it collects which pages have notes.
 */
import { notesMasterXml, slideLayoutXml, slideMasterXml, themeXml } from './skeleton';
import { NOTES_PAGE, notesSlideXml, type SlideSize, slideXml } from './slides';
import { declare, relationshipsXml, XML_DECLARATION } from './xml';
import type { ZipEntry } from './zip';

interface SlidePage {
  svg: Buffer;
  /** Plain text of the speaker notes, empty where the page has none. */
  notes: string;
}

const OFFICE_DOCUMENT = 'application/vnd.openxmlformats-officedocument';

/**
 * The defaults go by file extension; the overrides are for the XML parts under ppt/, whose
 * extension alone would say just application/xml. notesPages holds page numbers counted from 1,
 * not indexes.
 */
function contentTypesXml(slideCount: number, notesPages: number[]): string {
  const override = (part: string, type: string) =>
    `<Override PartName="/ppt/${part}.xml" ContentType="${OFFICE_DOCUMENT}.${type}+xml"/>`;
  const slides = Array.from({ length: slideCount }, (_, index) =>
    override(`slides/slide${index + 1}`, 'presentationml.slide'),
  );
  return [
    XML_DECLARATION,
    '<Types xmlns="http://schemas.openxmlformats.org/package/2006/content-types">',
    '<Default Extension="rels" ContentType="application/vnd.openxmlformats-package.relationships+xml"/>',
    '<Default Extension="xml" ContentType="application/xml"/>',
    '<Default Extension="svg" ContentType="image/svg+xml"/>',
    override('presentation', 'presentationml.presentation.main'),
    override('slideMasters/slideMaster1', 'presentationml.slideMaster'),
    override('slideLayouts/slideLayout1', 'presentationml.slideLayout'),
    override('theme/theme1', 'theme'),
    notesPages.length ? override('notesMasters/notesMaster1', 'presentationml.notesMaster') : '',
    ...slides,
    ...notesPages.map((page) => override(`notesSlides/notesSlide${page}`, 'presentationml.notesSlide')),
    '</Types>',
  ].join('');
}

function presentationXml(slideCount: number, { cx, cy }: SlideSize): string {
  // rId1 is the slide master, so the slide at index 0 gets rId2. Slide ids start at 256, the
  // lowest the format allows: two slides get 256 with rId2 and 257 with rId3.
  const slides = Array.from(
    { length: slideCount },
    (_, index) => `<p:sldId id="${256 + index}" r:id="rId${index + 2}"/>`,
  );
  return (
    `${XML_DECLARATION}<p:presentation ${declare('a', 'r', 'p')}>` +
    '<p:sldMasterIdLst><p:sldMasterId id="2147483648" r:id="rId1"/></p:sldMasterIdLst>' +
    `<p:sldIdLst>${slides.join('')}</p:sldIdLst>` +
    `<p:sldSz cx="${cx}" cy="${cy}"/><p:notesSz cx="${NOTES_PAGE.cx}" cy="${NOTES_PAGE.cy}"/></p:presentation>`
  );
}

/** The parts of a presentation in their order in the file: one slide for each page, filled by its unchanged SVG. */
export function presentationParts(pages: SlidePage[], size: SlideSize): ZipEntry[] {
  const parts: ZipEntry[] = [];
  const add = (name: string, xml: string) => parts.push({ name, data: Buffer.from(xml) });

  add('_rels/.rels', relationshipsXml([['officeDocument', 'ppt/presentation.xml']]));
  add('ppt/slideMasters/slideMaster1.xml', slideMasterXml());
  add(
    'ppt/slideMasters/_rels/slideMaster1.xml.rels',
    relationshipsXml([
      ['slideLayout', '../slideLayouts/slideLayout1.xml'],
      ['theme', '../theme/theme1.xml'],
    ]),
  );
  add('ppt/slideLayouts/slideLayout1.xml', slideLayoutXml());
  add(
    'ppt/slideLayouts/_rels/slideLayout1.xml.rels',
    relationshipsXml([['slideMaster', '../slideMasters/slideMaster1.xml']]),
  );
  add('ppt/theme/theme1.xml', themeXml());

  // With notes on page 2 alone this becomes [2] and the part is notesSlide2.xml, so the numbers of
  // notes slides may have gaps.
  const notesPages: number[] = [];
  pages.forEach(({ svg, notes }, index) => {
    const page = index + 1;
    parts.push({ name: `ppt/media/image${page}.svg`, data: svg });
    // The image must stay second, since slideXml is told below to embed rId2; the link to the
    // notes comes after it and shifts nothing.
    const slideRelationships: [string, string][] = [
      ['slideLayout', '../slideLayouts/slideLayout1.xml'],
      ['image', `../media/image${page}.svg`],
    ];
    if (notes) {
      notesPages.push(page);
      slideRelationships.push(['notesSlide', `../notesSlides/notesSlide${page}.xml`]);
      add(`ppt/notesSlides/notesSlide${page}.xml`, notesSlideXml(notes, size));
      add(
        `ppt/notesSlides/_rels/notesSlide${page}.xml.rels`,
        relationshipsXml([
          ['notesMaster', '../notesMasters/notesMaster1.xml'],
          ['slide', `../slides/slide${page}.xml`],
        ]),
      );
    }
    add(`ppt/slides/slide${page}.xml`, slideXml(page, 'rId2', size));
    add(`ppt/slides/_rels/slide${page}.xml.rels`, relationshipsXml(slideRelationships));
  });

  // Master first, then the slides in page order, because presentationXml counts on rId1 and on
  // rId2 onwards. The theme and the notes master follow, where they can't shift those ids.
  const presentationRelationships: [string, string][] = [
    ['slideMaster', 'slideMasters/slideMaster1.xml'],
    ...pages.map((_, index): [string, string] => ['slide', `slides/slide${index + 1}.xml`]),
    ['theme', 'theme/theme1.xml'],
  ];
  // Where no page has notes, the notes master is neither added here nor declared in the content
  // types.
  if (notesPages.length) {
    presentationRelationships.push(['notesMaster', 'notesMasters/notesMaster1.xml']);
    add('ppt/notesMasters/notesMaster1.xml', notesMasterXml());
    add('ppt/notesMasters/_rels/notesMaster1.xml.rels', relationshipsXml([['theme', '../theme/theme1.xml']]));
  }
  add('ppt/presentation.xml', presentationXml(pages.length, size));
  add('ppt/_rels/presentation.xml.rels', relationshipsXml(presentationRelationships));
  add('[Content_Types].xml', contentTypesXml(pages.length, notesPages));
  return parts;
}
