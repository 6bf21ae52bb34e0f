const CHECK_INTERVAL_MS = 60_000;
const MAX_RETRIES = 3;

/** Looks for new versions of the pages as long as this one is open. Calls back when it may have found or lost one. */
export function watchForUpdates(registration: ServiceWorkerRegistration, changed: () => void): void {
  let retries = 0;
  let timer: ReturnType<typeof setTimeout> | undefined;

  const retry = () => {
    if (retries >= MAX_RETRIES || timer) return;
    timer = setTimeout(
      () => {
        timer = undefined;
        check();
      },
      1000 * 2 ** retries,
    );
    retries += 1;
  };
  const check = () => {
    changed();
    if (document.hidden || !navigator.onLine || registration.installing || registration.waiting) return;
    registration.update().then(changed, retry);
  };
  const followInstallation = () => {
    changed();
    const worker = registration.installing;
    worker?.addEventListener('statechange', () => {
      if (worker.state === 'redundant') retry();
      if (worker.state === 'installed') retries = 0;
      changed();
    });
  };

  followInstallation();
  registration.addEventListener('updatefound', followInstallation);
  document.addEventListener('visibilitychange', check);
  window.addEventListener('online', check);
  setInterval(check, CHECK_INTERVAL_MS);
}
