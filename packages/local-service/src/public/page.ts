/*
 * Wraps HTML fragments in a complete page with a title and basic styles. The title is escaped, but
 * the fragments are inserted as they are, so callers must escape any text in them.
 */
import type { FastifyReply } from 'fastify';

/** Sends a plain page; its body is HTML. */
export function sendPage(reply: FastifyReply, title: string, body: readonly string[]): FastifyReply {
  return reply.type('text/html; charset=utf-8').send(`<!doctype html>
<html lang="ru">
<meta charset="utf-8">
<meta name="viewport" content="width=device-width">
<title>${escapeHtml(title)}</title>
<style>
body { max-width: 40rem; margin: 3rem auto; padding: 0 1rem; font: 1rem/1.6 system-ui; }
input { box-sizing: border-box; width: 100%; max-width: 26rem; }
input, button { padding: 0.4rem 0.6rem; font: inherit; }
</style>
<h1>${escapeHtml(title)}</h1>
${body.join('\n')}
</html>
`);
}

export function escapeHtml(text: string): string {
  // Uses numeric references, so "<" becomes "&#60;". Quotes are included for use in attributes.
  return text.replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`);
}
