/** Whether a call or voice channel still holds the microphone. "cleanup" ends without the user's help. */
export type SessionActivity = 'conflict' | 'cleanup' | 'none';
