/*
 * Draws a call in the message history as one line: what became of it from the current user's side,
 * when it started and how long it took.
 */
import type { CallRecord } from '@nadri/api-client';
import { callDurationLabel, callHistoryLabel } from '@nadri/shared/calls/call-record';
import { Phone } from 'lucide-react';
import { formatMessageTimeLabel } from '../../content/moment-texts';
import { useDay } from '../../core/use-day';
import { useMessageView } from '../message-view';
import styles from './call-row.module.css';

export function CallRow({ call }: { call: CallRecord }) {
  // Called for its re-render: the time label depends on the current day.
  useDay();
  const { currentUser } = useMessageView();
  // An empty duration label is filtered out, so that no separator is left hanging after the time.
  const details = [formatMessageTimeLabel(call.startedAt), callDurationLabel(call)].filter(Boolean);
  return (
    <div className={styles.call}>
      <span aria-hidden="true">
        <Phone size={16} />
      </span>
      <p>
        <b>{callHistoryLabel(call, currentUser.id)}</b>
        <small>{details.join(' · ')}</small>
      </p>
    </div>
  );
}
