/*
 * Supplies uploads for demonstration data: a painted PNG, a stored video with its poster, and a
 * one-page PDF assembled by hand. Contents sit behind functions, so painting, reading from disk
 * and PDF assembly wait until a caller asks for the bytes.
 */
import { readFileSync } from 'node:fs';
import { storedMedia } from '../core/stored-media';
import { type Landscape, type PictureShape, paintLandscape } from './pictures';

/** A file of any kind, with the measurements that its sender adds. */
export interface Upload {
  name: string;
  type: string;
  bytes: () => Buffer;
  fields?: Record<string, string>;
  poster?: () => Buffer;
}

const stored = (name: string) => readFileSync(storedMedia(name));

export function photo(name: string, view: Landscape, shape?: PictureShape): Upload {
  return {
    name,
    type: 'image/png',
    bytes: () => paintLandscape(view, shape),
    fields: { displayMode: 'media' },
  };
}

export const LAKE_VIDEO: Upload = {
  name: 'Озеро утром.webm',
  type: 'video/webm',
  bytes: () => stored('lake.webm'),
  fields: { displayMode: 'media', width: '480', height: '270', duration: '8' },
  poster: () => stored('lake.jpg'),
};

/** One page with a few lines. */
function document(lines: readonly string[]): Buffer {
  // Lines enter the PDF strings unescaped, so they must not contain backslashes or unbalanced
  // parentheses.
  const text = `BT /F 20 Tf 60 760 Td 30 TL ${lines.map((line) => `(${line}) Tj T*`).join(' ')} ET`;
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 595 842]/Contents 4 0 R/Resources<</Font<</F 5 0 R>>>>>>',
    `<</Length ${text.length}>>stream\n${text}\nendstream`,
    '<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>',
  ];
  let file = '%PDF-1.4\n';
  const places = objects.map((object, index) => {
    // The cross-reference table needs byte offsets. Latin-1 writes one byte per character, so the
    // string length serves as the offset; the header has nine characters, which puts object 1 at
    // 0000000009.
    const place = file.length;
    file += `${index + 1} 0 obj\n${object}\nendobj\n`;
    return `${String(place).padStart(10, '0')} 00000 n \n`;
  });
  const start = file.length;
  // Entry 0, the head of the free list, counts too: five objects give a size of 6.
  const count = objects.length + 1;
  file += `xref\n0 ${count}\n0000000000 65535 f \n${places.join('')}`;
  return Buffer.from(`${file}trailer<</Size ${count}/Root 1 0 R>>\nstartxref\n${start}\n%%EOF`, 'latin1');
}

export const ROUTE: Upload = {
  name: 'Маршрут.pdf',
  type: 'application/pdf',
  bytes: () =>
    document(['Ladoga', '1. Station - forest road, 6 km', '2. Camp by the water', '3. Hill, 1 hour']),
  fields: { displayMode: 'file' },
};
