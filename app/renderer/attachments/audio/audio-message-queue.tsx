/*
 * Draws a player for each audio file of a message and passes playback from one to the next. The
 * shared `audioQueuePlayback` decides whose turn it is; the state here turns its answer into
 * props. When the first of three files starts, the second preloads; when the first ends, a request
 * makes the second play, and its start callback moves the queue on.
 */
import { useEffect, useMemo, useState } from 'react';
import type { AttachmentViewProps } from '../attachment-view';
import { AudioAttachmentPlayer } from './audio-attachment-player';
import styles from './audio-attachment-player.module.css';
import { audioQueuePlayback } from './audio-queue-playback';
import { useRemembered } from './use-remembered';

/** The audio files of a message: each is followed by the next. */
export function AudioMessageQueue({ messageId, attachments, own }: AttachmentViewProps) {
  // A string compares by value, so a new array with the same ids leaves `ids` unchanged and the
  // effect below doesn't run again.
  const idList = attachments.map(({ id }) => id).join('\n');
  const ids = useMemo(() => idList.split('\n'), [idList]);
  const [volume, setVolume] = useRemembered(`${messageId} volume`, 1);
  const [playingId, setPlayingId] = useState<string | null>(null);
  const [request, setRequest] = useState<{ id: string; version: number } | null>(null);

  useEffect(() => audioQueuePlayback.reconcile(messageId, ids), [messageId, ids]);
  // Kept apart from the effect above: a cleanup there would stop the queue whenever the ids
  // change, and not just when the message goes.
  useEffect(() => () => audioQueuePlayback.stop(messageId), [messageId]);

  const moveOn = (id: string) => {
    const { handled, nextId } = audioQueuePlayback.advance(messageId, id);
    // An ending that isn't the queue's current file must not start anything, for example when
    // another message has taken over the queue.
    if (!handled) return;
    setRequest(nextId ? { id: nextId, version: Date.now() } : null);
    if (!nextId) setPlayingId(null);
  };
  return (
    <div className={styles.queue} data-audio-message-queue={messageId}>
      {attachments.map((attachment, index) => (
        <AudioAttachmentPlayer
          key={attachment.id}
          attachment={attachment}
          own={own}
          volume={volume}
          onVolumeChange={setVolume}
          autoPlayVersion={request?.id === attachment.id ? request.version : undefined}
          preload={playingId !== null && ids[index - 1] === playingId}
          onPlaybackStart={() => {
            audioQueuePlayback.start(messageId, ids, attachment.id);
            setPlayingId(attachment.id);
            // The request is fulfilled, so its version is withdrawn from the player.
            setRequest(null);
          }}
          onPlaybackOver={() => moveOn(attachment.id)}
        />
      ))}
    </div>
  );
}
