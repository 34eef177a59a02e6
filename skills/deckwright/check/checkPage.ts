import { join } from 'node:path';
import { readPicture, referenceOf } from '../finalize/picture';
import { attributesOf, tagsOf } from '../finalize/svg';
import { CANVAS_FORMATS } from '../shared/canvasFormats';
import { mediaTypeOf } from '../shared/imageHeader';
import { findXmlFault } from '../shared/wellFormed';
import { findUnsafeStack } from './fonts';
import { FORBIDDEN_FEATURES } from './forbidden';

/** What was found out about a page: errors have to be mended, warnings are worth a look. */
export interface Findings {
  errors: string[];
  warnings: string[];
  viewbox?: string;
}

function checkViewbox(page: string, findings: Findings, expectedKey?: string): void {
  const viewbox = /(?<![\w-])viewBox\s*=\s*"([^"]+)"/.exec(page)?.[1];
  if (!viewbox) {
    findings.errors.push('Missing viewBox attribute');
    return;
  }
  findings.viewbox = viewbox;
  if (!/^0 0 \d+ \d+$/.test(viewbox)) findings.warnings.push(`Unusual viewBox format: ${viewbox}`);
  const expected = CANVAS_FORMATS.get(expectedKey ?? '')?.viewbox;
  if (expected && viewbox !== expected) {
    findings.errors.push(`viewBox mismatch: expected '${expected}', got '${viewbox}'`);
  }
}

function checkDimensions(page: string, { viewbox = '', warnings }: Findings): void {
  const width = /\swidth\s*=\s*"(\d+)"/.exec(page)?.[1];
  const height = /\sheight\s*=\s*"(\d+)"/.exec(page)?.[1];
  const parts = viewbox.trim().split(/\s+/);
  if (!width || !height || parts.length !== 4 || (width === parts[2] && height === parts[3])) return;
  warnings.push(`width/height (${width}x${height}) does not match viewBox (${parts[2]}x${parts[3]})`);
}

function checkTextElements(page: string, { warnings }: Findings): void {
  const count = page.match(/<text(?:\s[^>]*)?>[^<]{100,}<\/text>/g)?.length;
  if (count) warnings.push(`Detected ${count} potentially overly long single-line text(s)`);
}

const WAY_OUT = "copy an SVG's shapes into the page, or take a PNG or JPEG";

function checkImageRefs(page: string, folder: string, { errors }: Findings): void {
  const images = [...tagsOf(page)].filter(({ name, kind }) => name === 'image' && kind !== 'end');
  const references = images.map(({ start, end }) => referenceOf(attributesOf(page.slice(start, end))));
  for (const reference of new Set(references)) {
    if (!reference || reference.startsWith('data:')) continue;
    const picture = readPicture(join(folder, 'page'), reference);
    if (!picture) errors.push(`Image file not found: ${reference}`);
    else if (!mediaTypeOf(picture)) errors.push(`Image can't be embedded: ${reference} (${WAY_OUT})`);
  }
}

/** Tests the text of a page that lies in the given folder; one that is not well-formed XML is tested on like any other. */
export function checkPage(page: string, folder: string, expectedKey?: string): Findings {
  const findings: Findings = { errors: [], warnings: [] };
  const fault = findXmlFault(page);
  if (fault) findings.errors.push(`Not well-formed XML: ${fault}`);
  checkViewbox(page, findings, expectedKey);
  for (const { message, isBroken } of FORBIDDEN_FEATURES) if (isBroken(page)) findings.errors.push(message);
  const unsafe = findUnsafeStack(page);
  if (unsafe) findings.warnings.push(`Font stack does not end on a PPT-safe family: ${unsafe}`);
  checkDimensions(page, findings);
  checkTextElements(page, findings);
  checkImageRefs(page, folder, findings);
  return findings;
}
