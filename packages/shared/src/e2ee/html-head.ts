/**
 * Reads the parts of a page that a link preview shows. Pages are untrusted and up to half a megabyte long, so every
 * step only moves forward: simple patterns over the whole text take seconds when tags are not closed.
 */
const ATTRIBUTE_NAME = /[\w:-]+/g;
const QUOTED_VALUE = /\s*=\s*(?:"([^"\n\r\u2028\u2029]*)"|'([^'\n\r\u2028\u2029]*)')/y;

/** Raw `content` of the page's meta tags by lower-case key. The first tag with a key is used. */
export function readMetaTags(html: string): Map<string, string | undefined> {
  const contents = new Map<string, string | undefined>();
  const tagStart = /<meta\b/gi;
  for (let match = tagStart.exec(html); match; match = tagStart.exec(html)) {
    const end = html.indexOf('>', tagStart.lastIndex);
    if (end < 0) break;
    const attributes = readAttributes(html.slice(tagStart.lastIndex, end));
    const key = (attributes.get('property') ?? attributes.get('name'))?.toLowerCase();
    if (key !== undefined && !contents.has(key)) contents.set(key, attributes.get('content'));
    tagStart.lastIndex = end + 1;
  }
  return contents;
}

function readAttributes(tag: string): Map<string, string> {
  const attributes = new Map<string, string>();
  let position = 0;
  for (;;) {
    ATTRIBUTE_NAME.lastIndex = position;
    const name = ATTRIBUTE_NAME.exec(tag)?.[0];
    if (name === undefined) return attributes;
    position = ATTRIBUTE_NAME.lastIndex;
    QUOTED_VALUE.lastIndex = position;
    const value = QUOTED_VALUE.exec(tag);
    if (!value) continue;
    attributes.set(name.toLowerCase(), value[1] ?? value[2] ?? '');
    position = QUOTED_VALUE.lastIndex;
  }
}

/** Inner text of the first title element. */
export function readTitle(html: string): string | undefined {
  const start = html.search(/<title(?=[\s/>])/i);
  const open = start < 0 ? -1 : html.indexOf('>', start);
  if (open < 0) return undefined;
  const rest = html.slice(open + 1);
  const close = rest.search(/<\/title(?=[\s/>])/i);
  return close < 0 ? undefined : rest.slice(0, close);
}

/** Replaces every "<…>" by a space; an unclosed "<" stays. */
export function replaceTags(text: string): string {
  let result = '';
  let position = 0;
  for (;;) {
    const open = text.indexOf('<', position);
    const close = open < 0 ? -1 : text.indexOf('>', open);
    if (close < 0) return result + text.slice(position);
    result += `${text.slice(position, open)} `;
    position = close + 1;
  }
}
