/*
 * Draws the card of an ordinary web link. `usePreview` picks the source: the shared cache and the
 * service for plain chats; for protected ones the sender's snapshot or, while writing, a fetch
 * from this device. It answers with a preview, null or undefined, which become a full card, a bare
 * domain or nothing, and a placeholder. Protected chats neither read nor fill the cache.
 */
import type { LinkPreview } from '@nadri/api-client';
import { Globe, Link2 } from 'lucide-react';
import { useEffect, useState } from 'react';
import { linkPreviewCache } from './link-preview-cache';
import { useLinkPreviewServices } from './link-preview-services';
import styles from './message-link-preview.module.css';

interface WebLinkPreviewCardProps {
  url: string;
  compact: boolean;
  protectedContent: boolean;
  snapshot?: LinkPreview | undefined;
}

const domainOf = (url: string): string => new URL(url).hostname.replace(/^www\./, '');

/** Senders of protected messages create the cards: a card for another address is ignored. */
function snapshotFor(url: string, snapshot: LinkPreview | undefined): LinkPreview | null {
  const isSame = snapshot && URL.canParse(snapshot.url) && new URL(snapshot.url).href === new URL(url).href;
  return isSame ? snapshot : null;
}

/** The preview, null for none, undefined while it is loaded. */
function usePreview({ url, compact, protectedContent, snapshot }: WebLinkPreviewCardProps) {
  const services = useLinkPreviewServices();
  const [loaded, setLoaded] = useState<LinkPreview | null>();
  // From the cache, null means a recent failure and undefined that a request is due; from a
  // snapshot, null means that none fits.
  const given = protectedContent ? snapshotFor(url, snapshot) : linkPreviewCache.get(url);
  // A sent message of a protected chat never loads anything, even without a usable snapshot.
  const isLoaded = protectedContent ? !given && compact : given === undefined;
  useEffect(() => {
    if (!isLoaded) return;
    let isCurrent = true;
    const preview = protectedContent
      ? services.fetchLocalPreview(url)
      : linkPreviewCache.load(url, services.getLinkPreview);
    // A rejection becomes null, which ends the placeholder. The dependencies stay the same, so
    // this card does not try again by itself after a lost connection.
    preview.then(
      (result) => isCurrent && setLoaded(result),
      () => isCurrent && setLoaded(null),
    );
    return () => {
      isCurrent = false;
    };
  }, [services, url, protectedContent, isLoaded]);
  // Once a load has filled the cache, the next drawing finds the preview in `given`, and `loaded`
  // no longer matters.
  return given ?? (isLoaded ? loaded : null);
}

/** One card for one link: a new link needs a new card. */
export function WebLinkPreviewCard(props: WebLinkPreviewCardProps) {
  const { url, compact } = props;
  const { openLink } = useLinkPreviewServices();
  const preview = usePreview(props);
  const [isImageBroken, setImageBroken] = useState(false);
  if (!URL.canParse(url)) return null;
  const domain = domainOf(url);

  if (preview === undefined) return <div className={styles.loading} aria-hidden="true" />;
  // The writer still sees which link was recognised; in a sent message the link in the text is
  // enough.
  if (preview === null) return compact ? <p className={styles.plain}>{domain}</p> : null;
  const { title, description, siteName, imageUrl } = preview;
  // False or empty without a usable picture; the message card then shows an icon in its place, the
  // composer card nothing.
  const image = imageUrl && !isImageBroken && (
    <img
      src={imageUrl}
      alt=""
      draggable={false}
      decoding="async"
      referrerPolicy="no-referrer"
      onError={() => setImageBroken(true)}
    />
  );
  const text = (
    <span className={styles.text}>
      <small>
        {!compact && <Globe aria-hidden="true" />}
        {(!compact && siteName) || domain}
      </small>
      <b>{title || domain}</b>
      {description && <span>{description}</span>}
    </span>
  );
  // While writing, the card is no button, so a click on it does not open the link.
  if (compact) {
    return (
      <div className={styles.card}>
        {text}
        {image}
      </div>
    );
  }
  return (
    <button
      type="button"
      className={styles.card}
      aria-label={`Открыть ссылку ${title || domain}`}
      title={url}
      onClick={() => openLink(url)}
    >
      {text}
      {image || (
        <span className={styles.mark} aria-hidden="true">
          <Link2 size={26} />
        </span>
      )}
    </button>
  );
}
