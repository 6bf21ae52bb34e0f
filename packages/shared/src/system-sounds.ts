/** The application's own sound files, in the folder that the host and the browser edition each serve. */
export const MESSAGE_SOUND_FILE = 'nadri-notification.mp3';

export const SYSTEM_SOUND_FILES = {
  calling: 'nadri_call_calling.mp3',
  incoming: 'nadri_call_incoming.mp3',
  unavailable: 'nadri_call_unavailable.mp3',
  start: 'nadri_call_start.mp3',
  'call-end': 'nadri_call_end.mp3',
  'voice-join': 'nadri_voice_join.mp3',
  'self-voice-connected': 'nadri_self_voice_connected.mp3',
  'self-voice-disconnected': 'nadri_self_channel_disconnected.mp3',
  'voice-leave': 'nadri_voice_leave.mp3',
  'voice-stream': 'nadri_voice_stream.mp3',
} as const;
