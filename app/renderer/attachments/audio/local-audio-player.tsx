/*
 * Plays a `File` of this device through the shared audio player under an object URL. The volume is
 * state of this component and starts at 1, and the player's start and end callbacks do nothing
 * here.
 */
import { useState } from 'react';
import { useFileObjectUrl } from '../blobs/use-file-object-url';
import { AudioAttachmentPlayer } from './audio-attachment-player';

const nothing = () => {};

/** Plays a file of this device before it is a message. */
export function LocalAudioPlayer({ file }: { file: File }) {
  const url = useFileObjectUrl(file);
  const [volume, setVolume] = useState(1);
  return (
    <AudioAttachmentPlayer
      attachment={{ url: url ?? '', originalName: file.name }}
      own={false}
      canSave={false}
      volume={volume}
      onVolumeChange={setVolume}
      onPlaybackStart={nothing}
      onPlaybackOver={nothing}
    />
  );
}
