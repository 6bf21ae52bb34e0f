// Draws the icons and the picture of invitations to meetings: node app/resources/make-icons.mjs
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { Resvg } from '@resvg/resvg-js';

const folder = import.meta.dirname;
const mark = readFileSync(join(folder, '../renderer/assets/brand-mark.svg'), 'utf8');
const draw = (size, picture = mark) =>
  new Resvg(picture, { fitTo: { mode: 'width', value: size } }).render().asPng();
/** Phones cut the corners in their own way. */
const square = mark.replace(' rx="12"', '').replace('<path ', '<path transform="translate(5 5) scale(.75)" ');

/** An icon file for Windows: a list of pictures, then their bytes. */
function icon(sizes) {
  const pictures = sizes.map((size) => ({ size, png: draw(size) }));
  // Six bytes for the file and 16 for each picture: four sizes make 70 bytes, so the first picture
  // starts at byte 70.
  const header = Buffer.alloc(6 + 16 * sizes.length);
  // Type 1 means an icon; the two bytes before it are reserved and stay zero.
  header.writeUInt16LE(1, 2);
  header.writeUInt16LE(sizes.length, 4);
  let offset = header.length;
  pictures.forEach(({ size, png }, index) => {
    const entry = 6 + 16 * index;
    // Width and height have one byte each, and the format reads 0 as 256: 48 stays 48, while 256
    // becomes 0.
    header[entry] = header[entry + 1] = size % 256;
    header.writeUInt16LE(1, entry + 4);
    header.writeUInt16LE(32, entry + 6);
    header.writeUInt32LE(png.length, entry + 8);
    // Counted from the beginning of the file, so the pictures must be joined below in the order of
    // their entries.
    header.writeUInt32LE(offset, entry + 12);
    offset += png.length;
  });
  return Buffer.concat([header, ...pictures.map(({ png }) => png)]);
}

writeFileSync(join(folder, 'tray-icon.png'), draw(64));
writeFileSync(join(folder, 'app-icon.png'), draw(512));
writeFileSync(join(folder, 'app-icon.ico'), icon([16, 32, 48, 256]));

const web = join(folder, '../renderer/web/public');
writeFileSync(join(web, 'icon-192.png'), draw(192));
writeFileSync(join(web, 'icon-512.png'), draw(512));
writeFileSync(join(web, 'icon-full-512.png'), draw(512, square));

const card = readFileSync(join(folder, 'meeting-card.svg'));
// Drawn at the size that the SVG itself gives, unlike the icons.
writeFileSync(join(web, 'meeting-card.png'), new Resvg(card).render().asPng());
