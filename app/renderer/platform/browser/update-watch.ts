const CHECK_INTERVAL_MS = 60_000;
const MAX_RETRIES = 3;

/**
 * Looks for new versions of the pages as long as this one is open. Calls back when it may have found or lost one. The browser
 * forgets a worker whose first installation has failed: then it is registered again.
 */
export function watchForUpdates(
  first: ServiceWorkerRegistration,
  registerAgain: () => Promise<ServiceWorkerRegistration>,
  changed: () => void,
): void {
  let registration = first;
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
    const { installing, waiting, active } = registration;
    if (document.hidden || !navigator.onLine || installing || waiting) return;
    const search = active ? registration.update() : registerAgain().then(follow);
    search.then(changed, retry);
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

  const follow = (next: ServiceWorkerRegistration) => {
    registration = next;
    followInstallation();
    next.addEventListener('updatefound', followInstallation);
  };

  follow(first);
  document.addEventListener('visibilitychange', check);
  window.addEventListener('online', check);
  setInterval(check, CHECK_INTERVAL_MS);
}
