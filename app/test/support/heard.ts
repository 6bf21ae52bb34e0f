import type { LocalService } from '@nadri/local-service';
import type { Page } from 'playwright-core';
import { expect } from 'vitest';

/** Lets the tests measure what an application hears, and see what it captures. */
export const WATCH_MEDIA = `
  globalThis.players = new Set();
  globalThis.captures = [];
  const play = HTMLMediaElement.prototype.play;
  HTMLMediaElement.prototype.play = function () {
    players.add(this);
    return play.call(this);
  };
  const open = navigator.mediaDevices?.getUserMedia.bind(navigator.mediaDevices);
  if (open) navigator.mediaDevices.getUserMedia = async (constraints) => {
    const stream = await open(constraints);
    captures.push(...stream.getTracks());
    return stream;
  };
  /** Hears all players together, also those that come later. */
  globalThis.Ear = class {
    context = new AudioContext();
    analyser = new AnalyserNode(this.context);
    samples = new Float32Array(this.analyser.fftSize);
    known = new Set();
    loudest = 0;
    constructor(counts = () => true) {
      this.counts = counts;
      this.timer = setInterval(() => this.listen(), 20);
    }
    listen() {
      for (const player of players) {
        const { srcObject: stream } = player;
        if (!stream?.getAudioTracks().length || this.known.has(stream) || !this.counts(player)) continue;
        this.known.add(stream);
        this.context.createMediaStreamSource(stream).connect(this.analyser);
      }
      this.analyser.getFloatTimeDomainData(this.samples);
      this.level = Math.max(...this.samples);
      this.loudest = Math.max(this.loudest, this.level);
    }
    close() {
      clearInterval(this.timer);
      this.context.close();
      return this.loudest;
    }
  };
  localStorage.setItem('nadri.microphone-onboarding.v1', JSON.stringify({ completed: true }));
  // The engine's beeps are noise.
  localStorage.setItem('nadri.audio-settings.v1', JSON.stringify({ noiseSuppression: 'off' }));
`;

const AUDIBLE = 0.01;

/** Waits until whatever the user can hear is louder than silence. */
export async function expectSound(page: Page): Promise<void> {
  const loudest = await page.evaluate(`(async () => {
    const ear = new Ear(({ muted, paused }) => !muted && !paused);
    for (const end = Date.now() + 60_000; ear.loudest < ${AUDIBLE} && Date.now() < end; ) {
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    return ear.close();
  })()`);
  expect(loudest).toBeGreaterThan(AUDIBLE);
}

/** Waits until nothing was heard for longer than the engine's microphone pauses between two beeps. */
export async function expectSilence(page: Page): Promise<void> {
  const isSilent = page.evaluate(`(async () => {
    const ear = new Ear();
    const end = Date.now() + 60_000;
    let lastHeard = Date.now();
    while (Date.now() - lastHeard < 1500 && Date.now() < end) {
      await new Promise((resolve) => setTimeout(resolve, 20));
      if (ear.level > ${AUDIBLE}) lastHeard = Date.now();
    }
    ear.close();
    return Date.now() < end;
  })()`);
  expect(await isSilent).toBe(true);
}

/** Runs the action and returns the loudest that was received meanwhile, even for a moment. */
export async function loudestDuring(page: Page, action: () => Promise<void>): Promise<number> {
  await page.evaluate('globalThis.ear = new Ear(), null');
  await action();
  return page.evaluate('ear.close()');
}

/** How many microphones, cameras and screens are being captured. */
export const openCaptures = (page: Page): Promise<number> =>
  page.evaluate("captures.filter(({ readyState }) => readyState === 'live').length");

/** When the page next publishes something, the action gets its first request for that. */
const onPublishing = (page: Page, action: string): Promise<void> =>
  page.evaluate(`
    globalThis.hasActed = false;
    const { send } = WebSocket.prototype;
    WebSocket.prototype.send = function (message) {
      // The fourth kind of request publishes a track.
      const isToPublish = message instanceof ArrayBuffer && new Uint8Array(message)[0] === (4 << 3 | 2);
      if (!isToPublish) return send.call(this, message);
      WebSocket.prototype.send = send;
      (${action})(this, message);
    };
  `);

const hasActed = (page: Page) => expect.poll(() => page.evaluate('hasActed')).toBe(true);

/** Everybody loses the media, and the page publishes its own anew. */
async function loseMedia(page: Page, { origin }: LocalService, action: string): Promise<void> {
  await onPublishing(page, action);
  await fetch(`${origin}/faults/cut-media`, { method: 'POST' });
  await hasActed(page);
}

/** Everybody loses the media while the page publishes what the user begins to send. */
export async function loseMediaWhilePublishing(
  page: Page,
  { origin }: LocalService,
  begin: () => Promise<void>,
): Promise<void> {
  await onPublishing(
    page,
    `() => {
      fetch('${origin}/faults/cut-media', { method: 'POST' });
      hasActed = true;
    }`,
  );
  await begin();
  await hasActed(page);
}

/** The second time, the service never gets the request. */
export const loseMediaTwice = (page: Page, service: LocalService): Promise<void> =>
  loseMedia(
    page,
    service,
    `(socket) => setTimeout(() => {
      socket.close();
      hasActed = true;
    }, 500)`,
  );

/** The user presses the button while the page still publishes: its offer of the sound is on a slow way. */
export const loseMediaAndPress = (page: Page, service: LocalService, button: string): Promise<void> =>
  loseMedia(
    page,
    service,
    `(socket, request) => {
      socket.send(request);
      socket.send = (message) => {
        const isOffer = new Uint8Array(message)[0] === (1 << 3 | 2);
        setTimeout(() => WebSocket.prototype.send.call(socket, message), isOffer ? 2000 : 0);
      };
      document.querySelector('[aria-label="${button}"]').click();
      hasActed = true;
    }`,
  );
