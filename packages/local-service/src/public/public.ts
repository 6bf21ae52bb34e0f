/*
 * Registers the routes for health, account pages, emojis, link previews, profiles, invitations and
 * legal documents. Those registered with `everybody` are marked as public; the link preview is
 * not. Profile, invitation and legal routes end in `page`, which escapes paragraphs and link
 * addresses and wraps each in its own HTML paragraph.
 */
import { fetchLocalLinkPreview, type PreviewFetcher } from '@nadri/shared/e2ee/link-preview';
import { LEGAL_DOCUMENTS } from '@nadri/shared/legal/legal-documents';
import { LEGAL_TEXTS } from '@nadri/shared/legal/legal-texts';
import type { FastifyReply } from 'fastify';
import { Fields } from '../core/fields';
import { notFound } from '../core/http-error';
import { pathPart, unlessKnown } from '../core/http-server';
import type { Family } from '../service';
import { registerAccountPages } from './account-pages';
import { loadEmojiCatalog } from './emojis';
import { escapeHtml, sendPage } from './page';
import { publicFetch } from './public-fetch';

/** What is open to everybody, and previews of what is open elsewhere. */
export const publicPages: Family = {
  name: 'public',
  start({ http, settings }) {
    const everybody = { config: { public: true } };
    http.get('/health', everybody, async () => ({ status: 'ok', ...settings.health }));

    registerAccountPages(http);

    // Loaded once at the start, so requests share one list and one etag.
    const { emojis, etag } = loadEmojiCatalog();
    http.get('/emojis', everybody, async (request, reply) =>
      unlessKnown(request, reply, etag, () => ({ emojis })),
    );

    // The settings may bring their own fetcher, as tests do; it then replaces the address checks
    // of `publicFetch` as well.
    const fetcher: PreviewFetcher = settings.previewFetcher ?? publicFetch;
    http.get('/chats/link-preview', async (request) => {
      const url = new Fields(request.query).text('url', { max: 2048 });
      const preview = await fetchLocalLinkPreview(url, fetcher);
      if (!preview) throw notFound('No preview');
      return preview;
    });

    const ways = (kind: 'user' | 'invite', value: string): Link[] => {
      // Encoding keeps the value a single part of the address: `a/b` becomes `a%2Fb` and can add
      // neither a path segment nor a parameter.
      const part = encodeURIComponent(value);
      const inApplication = { text: 'Открыть в приложении', address: `nadri://${kind}/${part}` };
      const inBrowser = { text: 'Открыть в браузере', address: `/?${kind}=${part}` };
      // The browser link leads to the root of this same service, so it is offered only when a web
      // folder is set.
      return settings.webFolder ? [inApplication, inBrowser] : [inApplication];
    };
    http.get('/u/:username', everybody, async (request, reply) => {
      const username = pathPart(request, 'username');
      return page(reply, `@${username}`, [], ways('user', username));
    });
    http.get('/invite/:token', everybody, async (request, reply) =>
      page(reply, 'Приглашение в Nadri', [], ways('invite', pathPart(request, 'token'))),
    );
    for (const path of ['/legal/:code', '/legal/:code/:version']) {
      http.get(path, everybody, async (request, reply) => {
        const document = LEGAL_DOCUMENTS.find(({ code }) => code === pathPart(request, 'code'));
        // The shorter path has no version and falls back to the current one. An unknown code
        // leaves `document` undefined and ends in the same 404 as an outdated version.
        const version = pathPart(request, 'version') || document?.currentVersion;
        if (!document || version !== document.currentVersion) throw notFound('Not found');
        const text = LEGAL_TEXTS[document.code as keyof typeof LEGAL_TEXTS];
        return page(reply, document.title, text.split(/\n{2,}/));
      });
    }
    return undefined;
  },
};

interface Link {
  readonly text: string;
  readonly address: string;
}

function page(
  reply: FastifyReply,
  title: string,
  paragraphs: string[],
  links: readonly Link[] = [],
): FastifyReply {
  // Link texts are inserted as they are and must stay fixed wording. Addresses are escaped because
  // they carry parts of the request.
  const body = [
    ...paragraphs.map(escapeHtml),
    ...links.map(({ text, address }) => `<a href="${escapeHtml(address)}">${text}</a>`),
  ];
  return sendPage(
    reply,
    title,
    body.map((content) => `<p>${content}</p>`),
  );
}
