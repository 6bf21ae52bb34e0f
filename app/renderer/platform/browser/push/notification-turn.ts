export const NOTIFICATIONS_LOCK = 'nadri-notifications';
const TURN_MS = 2000;

/**
 * Chromium forgets a notification that it shows while a page lists the others: it could be neither clicked nor closed.
 * Whoever does one or the other waits for its turn, but not for a page that the system has put to sleep.
 */
export async function inNotificationTurn<Result>(task: () => Promise<Result>): Promise<Result> {
  if (!navigator.locks) return task();
  const signal = AbortSignal.timeout(TURN_MS);
  let hasTurn = false;
  try {
    return await navigator.locks.request(NOTIFICATIONS_LOCK, { signal }, () => {
      hasTurn = true;
      return task();
    });
  } catch (error) {
    if (hasTurn) throw error;
    return task();
  }
}
