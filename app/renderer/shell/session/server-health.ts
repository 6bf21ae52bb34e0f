/*
 * Asks the service's health address and turns the answers into a status for a screen. A full check
 * runs on mount, on an online event and at intervals while connected, and gives up after three
 * failed tries. Once disconnected, single silent requests take over until one succeeds, so the
 * status doesn't flicker back to checking.
 */
import { API_ORIGIN } from '@nadri/shared/configuration';
import { useCallback, useEffect, useRef, useState } from 'react';

export type ServerHealthStatus = 'checking' | 'connected' | 'disconnected';

const CHECK_INTERVAL_MS = 30_000;
/** A service that is still starting is there in a moment. */
const SEARCH_INTERVAL_MS = 1_500;
const REQUEST_TIMEOUT_MS = 4_000;
const PAUSES_MS = [500, 1_000];

async function isReachable(): Promise<boolean> {
  try {
    const signal = AbortSignal.timeout(REQUEST_TIMEOUT_MS);
    const response = await fetch(`${API_ORIGIN}/health`, { cache: 'no-store', signal });
    return response.ok;
  } catch {
    return false;
  }
}

async function checkServer(): Promise<ServerHealthStatus> {
  // The final null stands for the last try, after which nothing is waited for. If each request
  // times out, the verdict takes 3 × 4 + 1.5 = 13.5 seconds.
  for (const pause of [...PAUSES_MS, null]) {
    if (await isReachable()) return 'connected';
    if (pause !== null) await new Promise((resolve) => setTimeout(resolve, pause));
  }
  return 'disconnected';
}

/** Whether the service responds, for as long as a screen shows it. */
export function useServerHealth(): { status: ServerHealthStatus; check: () => Promise<void> } {
  const [status, setStatus] = useState<ServerHealthStatus>('checking');
  const open = useRef(true);

  const check = useCallback(async () => {
    setStatus('checking');
    const result = await checkServer();
    if (open.current) setStatus(result);
  }, []);

  useEffect(() => {
    // Set again here, since React's strict mode runs the cleanup and then this effect once more on
    // the same ref.
    open.current = true;
    const start = () => void check();
    start();
    window.addEventListener('online', start);
    return () => {
      open.current = false;
      window.removeEventListener('online', start);
    };
  }, [check]);

  useEffect(() => {
    // A check under way has no timer beside it; its result changes the status and so starts the
    // fitting one.
    if (status === 'checking') return;
    const search = async () => {
      if ((await isReachable()) && open.current) setStatus('connected');
    };
    const interval =
      status === 'connected'
        ? setInterval(() => void check(), CHECK_INTERVAL_MS)
        : setInterval(() => void search(), SEARCH_INTERVAL_MS);
    return () => clearInterval(interval);
  }, [status, check]);

  return { status, check };
}
