/*
 * One confirmation dialog for removing, banning and handing over ownership, where the action picks
 * the texts, the fields and the request. Submitting passes the request to useSaving; on success
 * the dialog closes and the store is told that the members changed, on failure it stays open with
 * the error. A transfer also needs the community's name typed in, and it is given up when the
 * dialog goes away.
 */
import type { Community, CommunityMember } from '@nadri/api-client';
import { type FormEvent, useEffect, useState } from 'react';
import { useIsLeft } from '../../core/forms/use-is-left';
import { serverNow } from '../../core/server-clock';
import { Button } from '../../ui/button';
import { Dialog, DialogContent, DialogFooter, DialogHeader } from '../../ui/dialog';
import { Field } from '../../ui/field';
import { Notice } from '../../ui/notice';
import { Select } from '../../ui/select';
import { TextArea } from '../../ui/text-area';
import styles from '../administration/administration.module.css';
import { useSaving } from '../administration/use-saving';
import { useCommunities } from '../communities-context';
import { isNameTyped } from '../community-texts';

export interface Moderation {
  readonly action: 'kick' | 'ban' | 'transfer';
  readonly member: CommunityMember;
}

const HOUR_MS = 3_600_000;

/**
 * A null ms means a ban without an end. For 7d it is 7 * 24 * 3,600,000 = 604,800,000.
 */
const banDurations = [
  { value: 'permanent', label: 'Навсегда', ms: null },
  { value: '1h', label: '1 час', ms: HOUR_MS },
  { value: '1d', label: '1 день', ms: 24 * HOUR_MS },
  { value: '7d', label: '7 дней', ms: 7 * 24 * HOUR_MS },
] as const;

const texts = {
  kick: {
    title: 'Исключить участника?',
    confirm: 'Исключить',
    failure: 'Не удалось исключить участника',
  },
  ban: {
    title: 'Заблокировать участника?',
    confirm: 'Заблокировать',
    failure: 'Не удалось заблокировать участника',
  },
  transfer: {
    title: 'Передать владение?',
    confirm: 'Передать владение',
    failure: 'Не удалось передать владение',
  },
};

interface ModerationDialogProps {
  community: Community;
  moderation: Moderation;
  onClose: () => void;
}

export function ModerationDialog({ community, moderation, onClose }: ModerationDialogProps) {
  const communities = useCommunities();
  const { api, handOver } = communities;
  const { action, member } = moderation;
  const { userId, displayName } = member;
  const [reason, setReason] = useState('');
  const [duration, setDuration] = useState<(typeof banDurations)[number]['value']>('permanent');
  const [typed, setTyped] = useState('');
  const { busy, error, run } = useSaving(community.id, texts[action].failure);
  const isLeft = useIsLeft();
  // Text that the handover reports through tell while it runs. It is shown just while the dialog
  // is busy.
  const [waitsFor, setWaitsFor] = useState('');
  const isTransfer = action === 'transfer';
  const isTyped = isNameTyped(typed, community.name);

  // Has nothing to set up, just the cleanup that gives up a handover when the dialog unmounts. For
  // a kick or a ban nothing is registered, so closing the dialog does not stop a request that was
  // already sent.
  useEffect(() => {
    if (isTransfer) return () => void handOver.giveUp();
  }, [isTransfer, handOver]);

  const request = () => {
    // A reason of nothing but spaces is sent as null.
    const written = reason.trim() || null;
    if (action === 'kick') return api.kickMember(community.id, userId, written);
    if (isTransfer) {
      return handOver.run(community, userId, {
        tell: setWaitsFor,
        isWanted: () => !isLeft(),
      });
    }
    // A permanent ban has null here and so gets a null expiresAt. For 1h it is 3,600,000, added to
    // the service's time at the moment of sending and not when the dialog opened.
    const ms = banDurations.find(({ value }) => value === duration)?.ms;
    // By the service's clock: with one that is behind, the ban would be over already.
    const expiresAt = ms ? new Date(serverNow() + ms).toISOString() : null;
    return api.banMember(community.id, userId, { reason: written, expiresAt });
  };
  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // Checked here as well as on the button, so the rule does not hang on the button's disabled
    // state.
    if (isTransfer && !isTyped) return;
    // A failed request ends here, so the reason and the chosen duration are still there for
    // another try.
    if (!(await run(request))) return;
    onClose();
    communities.membersChanged(community.id);
  };
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent forceOverlay mobilePresentation="form">
        <DialogHeader title={texts[action].title}>
          {displayName || 'Участник'}
          {isTransfer
            ? ' станет владельцем. Это действие изменит ваши права.'
            : ' сразу потеряет доступ ко всем каналам сообщества.'}
        </DialogHeader>
        <form className={styles.form} onSubmit={submit}>
          {!isTransfer && (
            <TextArea
              label="Причина (необязательно)"
              rows={3}
              maxLength={500}
              value={reason}
              onChange={setReason}
            />
          )}
          {action === 'ban' && (
            <Select label="Срок" value={duration} options={banDurations} onChange={setDuration} />
          )}
          {isTransfer && (
            <Field
              label={`Введите «${community.name}»`}
              autoComplete="off"
              aria-invalid={(typed !== '' && !isTyped) || undefined}
              value={typed}
              onChange={(event) => setTyped(event.target.value)}
            />
          )}
          {busy && waitsFor && <output className={styles.note}>{waitsFor}</output>}
          {error && <Notice tone="error" title={error} />}
          <DialogFooter>
            <Button
              type="submit"
              look={isTransfer ? 'primary' : 'danger-solid'}
              busy={busy}
              disabled={isTransfer && !isTyped}
            >
              {texts[action].confirm}
            </Button>
          </DialogFooter>
        </form>
      </DialogContent>
    </Dialog>
  );
}
