/** The user's microphone as a room publishes it to its participants. */
export interface PublishedMicrophone {
  readonly isMuted: boolean;
  replaceTrack(track: MediaStreamTrack, userProvidedTrack: boolean): Promise<unknown>;
  mute(): Promise<unknown>;
}

/** For `LiveMicrophone` in a room: a muted user stays muted with another microphone. */
export async function replacePublishedTrack(
  published: PublishedMicrophone,
  track: MediaStreamTrack,
): Promise<void> {
  const { isMuted } = published;
  track.enabled = !isMuted;
  await published.replaceTrack(track, true);
  if (isMuted) await published.mute();
}
