const QUIET_MS = 1_200;
const CHECK_MS = 200;

interface Activity {
  running: number;
  /** On the clock that never jumps. */
  quietAt: number;
}

const activities = new Map<string, Activity>();

function activityOf(userId: string): Activity {
  const activity = activities.get(userId) ?? { running: 0, quietAt: 0 };
  activities.set(userId, activity);
  return activity;
}

/** Notes that the user is busy in protected chats, so that work behind the scenes gives way for a moment. */
export function markCryptoActivity(userId: string): void {
  activityOf(userId).quietAt = performance.now() + QUIET_MS;
}

/** The returned function ends the activity; further calls of it do nothing. */
export function beginCryptoActivity(userId: string): () => void {
  const activity = activityOf(userId);
  activity.running += 1;
  let ended = false;
  return () => {
    if (ended) return;
    ended = true;
    activity.running -= 1;
    markCryptoActivity(userId);
  };
}

/** For work behind the scenes: resolves when nothing has gone on for a moment, or when the work is cancelled. */
export async function waitForCryptoQuiet(userId: string, cancelled: () => boolean): Promise<void> {
  while (!cancelled()) {
    const { running, quietAt } = activityOf(userId);
    const rest = running > 0 ? CHECK_MS : quietAt - performance.now();
    if (rest <= 0) return;
    await new Promise((resolve) => setTimeout(resolve, Math.min(rest, CHECK_MS)));
  }
}
