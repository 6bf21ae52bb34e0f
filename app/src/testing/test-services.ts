/*
 * Builds a complete set of host services that do no real work, so a test can run the shell and
 * then see what it asked for. Two helpers make most of the methods: each call adds an entry to one
 * array and gives a fixed answer, at once or through a promise. A few members answer without an
 * entry, such as the update state and the viewer window. Tests read the entries afterwards, or put
 * a service of their own into `services` before the shell uses it.
 */
import type { PlatformWindow } from '@nadri/desktop-platform/platform';
import type { DesktopUpdateState, DeviceInputSettings } from '../bridge/types';
import type { HostServices } from '../host-services';

/**
 * One object serves all sets of services made by this module, and `get` hands out this very
 * object. A test that changed it would change it for the tests after it.
 */
const inputSettings: DeviceInputSettings = {
  version: 1,
  microphoneActivationMode: 'automatic',
  bindings: { 'push-to-talk': null, 'microphone-toggle': null },
};

/** Services that note in `calls` what the shell asked of them, as "service.method" and its arguments. */
export function createTestServices(viewer: { image: PlatformWindow | null; stream: PlatformWindow | null }) {
  // One list for all services, so the order of calls to different services can be checked too.
  const calls: unknown[][] = [];
  // Reading, checking, downloading and dismissing all answer with this same object. The stage
  // therefore stays 'idle' even after `download`, unless a test changes the object.
  const updateState: DesktopUpdateState = { stage: 'idle', currentVersion: '1.3.12', revision: 0 };
  // The name is fixed now, the arguments come with the call: `streamViewers.open(a, b)` adds
  // ['streamViewers.open', a, b] and returns true. Without an answer the caller gets undefined,
  // which the cast hides from the type checker.
  const note =
    <T>(name: string, answer?: T) =>
    (...args: unknown[]) => {
      // Arguments are kept by reference, so an object that the caller changes later looks changed
      // in its entry too.
      calls.push([name, ...args]);
      return answer as T;
    };
  // The entry is there as soon as the method is called, before its promise settles, because an
  // async function runs at once up to its first await. The promise does not reject; to test a
  // failure, replace the method.
  const later =
    <T>(name: string, answer?: T) =>
    async (...args: unknown[]) => {
      calls.push([name, ...args]);
      return answer as T;
    };

  const services: HostServices = {
    updates: {
      state: () => updateState,
      setUpPostUpdateSummary: note('updates.setUpPostUpdateSummary'),
      setUp: note('updates.setUp', true),
      check: later('updates.check', updateState),
      download: later('updates.download', updateState),
      install: note('updates.install'),
      postpone: note('updates.postpone'),
      recoveryScreenClosed: note('updates.recoveryScreenClosed'),
      dismissPostUpdateSummary: note('updates.dismissPostUpdateSummary', updateState),
      reportUiDelivered: note('updates.reportUiDelivered'),
    },
    inputSettings: {
      get: () => inputSettings,
      setMicrophoneActivationMode: note('inputSettings.setMicrophoneActivationMode', {
        ok: true,
        settings: inputSettings,
      }),
      setBinding: note('inputSettings.setBinding', { ok: false }),
    },
    globalInput: {
      start: later('globalInput.start', true),
      stop: note('globalInput.stop'),
      reset: note('globalInput.reset'),
      updateSettings: note('globalInput.updateSettings'),
      startCapture: note('globalInput.startCapture', true),
      cancelCapture: note('globalInput.cancelCapture'),
    },
    notifications: {
      show: later('notifications.show', true),
      closeAll: later('notifications.closeAll', undefined),
    },
    sounds: {
      messageSoundUrl: () => 'http://nadri.localhost/sounds/nadri-notification.mp3',
      data: later('sounds.data', new Uint8Array()),
    },
    attachments: {
      save: later('attachments.save', { saved: true }),
      saveDecrypted: later('attachments.saveDecrypted', { saved: true }),
      saveDownload: later('attachments.saveDownload'),
      uploadPart: later('attachments.uploadPart', '"etag"'),
      cancelPart: note('attachments.cancelPart'),
    },
    imageViewer: {
      // A getter reads `viewer.image` at each access, so a test can open or close the window by
      // setting that field later. A plain property would keep the value from the time of creation.
      get window() {
        return viewer.image;
      },
      open: note('imageViewer.open', true),
      state: note('imageViewer.state', { images: [], activeIndex: 0, revision: 1 }),
      imageSource: note('imageViewer.imageSource', 'url'),
      saveOriginal: later('imageViewer.saveOriginal', true),
      setActiveIndex: note('imageViewer.setActiveIndex', true),
      hide: note('imageViewer.hide'),
      close: note('imageViewer.close'),
    },
    streamViewers: {
      // Compares identity, also at the time of the call. While `viewer.stream` is null, no real
      // window belongs to the stream viewers.
      owns: (window) => window === viewer.stream,
      open: note('streamViewers.open', true),
      sendFrame: note('streamViewers.sendFrame'),
      end: note('streamViewers.end'),
      endAll: note('streamViewers.endAll'),
      toggleFullscreen: note('streamViewers.toggleFullscreen', true),
      closeAll: note('streamViewers.closeAll'),
    },
    screenSources: {
      list: later('screenSources.list', []),
      select: note('screenSources.select'),
      answer: later('screenSources.answer', null),
    },
    telemetry: {
      resourceMetrics: later('telemetry.resourceMetrics', {}),
      runtimeDiagnostics: later('telemetry.runtimeDiagnostics', {}),
    },
    crypto: { invoke: later('crypto.invoke', {}) },
    utilities: {
      saveRecoveryFile: later('utilities.saveRecoveryFile', { saved: true }),
      previewResource: later('utilities.previewResource', null),
      openExternal: later('utilities.openExternal'),
    },
    legacyChats: {
      sendRequest: later('legacyChats.sendRequest', {}),
      chats: later('legacyChats.chats', {}),
      messages: later('legacyChats.messages', {}),
      sendMessage: later('legacyChats.sendMessage', {}),
      createGroupChat: later('legacyChats.createGroupChat', {}),
      participants: later('legacyChats.participants', []),
      markAsRead: later('legacyChats.markAsRead'),
    },
  };
  // `calls` is the live list, `called` builds a new one with the whole entries of exactly that
  // name, so its length is the number of calls.
  return { services, calls, called: (name: string) => calls.filter(([called]) => called === name) };
}
