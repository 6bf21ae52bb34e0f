/*
 * Requests an invitation link when the dialog opens and shows the loading text, the error or the
 * link. The effect keeps its promise in a ref, so further runs of the effect wait for the same
 * request, and puts the outcome into state. The copy button becomes usable once the link is there.
 */
import { Check, Copy } from 'lucide-react';
import { useEffect, useRef, useState } from 'react';
import { useSignedIn } from '../../core/account-context';
import { userErrorMessage } from '../../core/user-error-message';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { LoadingText } from '../../ui/skeleton';
import { fullChannelName } from '../channel-order';
import { useCommunities } from '../communities-context';
import type { CommunityDialogProps } from '../community-dialog';
import styles from './administration.module.css';

/** Each opening makes one new invitation. */
export function InviteDialog({ community, dialog, onClose }: CommunityDialogProps<'invite'>) {
  const { api } = useCommunities();
  const { platform } = useSignedIn();
  const [link, setLink] = useState<string | null>(null);
  const [error, setError] = useState<string | null>(null);
  const [isCopied, setCopied] = useState(false);
  const request = useRef<Promise<string> | null>(null);
  const { id: communityId, name } = community;
  // Null asks for an invitation that is not tied to a channel.
  const channelId = dialog.channel?.id ?? null;

  useEffect(() => {
    // Belongs to one run of the effect. After its cleanup a late answer no longer touches the
    // state.
    let isShown = true;
    // React's strict mode runs effects twice in development, and without the ref that would make
    // two invitations. It also means that another channel needs a newly mounted dialog, since a
    // finished request is not repeated here.
    request.current ??= api
      .createInvite(communityId, { targetChannelId: channelId })
      .then(({ invite }) => invite.url);
    request.current.then(
      (url) => isShown && setLink(url),
      (failure) => isShown && setError(userErrorMessage(failure)),
    );
    return () => {
      isShown = false;
    };
  }, [api, communityId, channelId]);

  const copy = async () => {
    // The button is disabled without a link; the check also narrows the type to a string for
    // copyText.
    if (!link) return;
    try {
      await platform.copyText(link);
      setCopied(true);
    } catch {
      // The link can still be marked and copied by hand.
    }
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent>
        <DialogHeader title={`Пригласить в ${name}`}>
          {dialog.channel
            ? `После вступления откроется канал #${fullChannelName(community, dialog.channel)}.`
            : 'Ссылка приглашает пользователя в Сообщество.'}
        </DialogHeader>
        {!link && !error && <LoadingText>Создаём ссылку</LoadingText>}
        {error && <Notice tone="error" title={error} />}
        {link && (
          <div className={styles.link}>
            <Field
              label="Ссылка приглашения"
              readOnly
              value={link}
              onFocus={(event) => event.target.select()}
            />
          </div>
        )}
        <DialogFooter>
          <Button look="primary" disabled={!link} onClick={copy}>
            {isCopied ? <Check size={17} aria-hidden="true" /> : <Copy size={17} aria-hidden="true" />}
            {isCopied ? 'Скопировано' : 'Копировать'}
          </Button>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  );
}
