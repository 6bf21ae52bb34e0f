/*
 * Shows notifications through the desktop's notification server and brings clicks back to the
 * caller. Each show asks the server what it can do, makes sure the signals of the current
 * connection are listened to, sends the notification and keeps its options under the id the server
 * returned. The signals carry only that id, so the map is what links a click to its callbacks.
 */
import { Variant } from '@jellybrick/dbus-next';
import type { PlatformNotifications } from '../platform';
import type { BusConnection, SharedBus } from './message-bus';

type NotificationOptions = Parameters<PlatformNotifications['show']>[0];

const object = { path: '/org/freedesktop/Notifications', interface: 'org.freedesktop.Notifications' };
const server = { destination: 'org.freedesktop.Notifications', ...object };
const iconSize = 64;
const defaultAction = 'default';

export class BusNotifications implements PlatformNotifications {
  /** Until the server reports them closed: some report a click only after it. */
  #shown = new Map<number, NotificationOptions>();
  #listeningOn: BusConnection | null = null;

  constructor(
    private readonly appName: string,
    private readonly bus: SharedBus,
  ) {}

  async isSupported(): Promise<boolean> {
    // Any answer to the question counts as support, even an empty list; a missing bus or server
    // does not.
    return (await this.#capabilities().catch(() => null)) !== null;
  }

  async show(options: NotificationOptions): Promise<boolean> {
    try {
      const capabilities = await this.#capabilities();
      const connection = await this.bus.get();
      // A show that meets a new connection subscribes before it sends anything, as a click may
      // follow quickly.
      await this.#listen(connection);
      // A flat list of ids and labels in turn: one action with id reply and label Reply gives
      // default, Открыть, reply, Reply.
      const actions = capabilities.includes('actions')
        ? [
            defaultAction,
            'Открыть',
            ...(options.actions ?? []).flatMap((action) => [action.id, action.label]),
          ]
        : [];
      // A server without markup would show the escapes themselves to the user.
      const body = capabilities.includes('body-markup') ? escapeMarkup(options.body) : options.body;
      const [id] = await connection.call(server, 'Notify', 'susssasa{sv}i', [
        this.appName,
        0,
        '',
        options.title,
        body,
        actions,
        hintsOf(options),
        -1,
      ]);
      this.#shown.set(id as number, options);
      return true;
    } catch {
      return false;
    }
  }

  async closeAll(): Promise<void> {
    const ids = [...this.#shown.keys()];
    // Forgotten before the server is asked, so a click that arrives meanwhile calls nothing.
    this.#shown.clear();
    for (const id of ids) {
      // The user may have closed it just now.
      await this.#listeningOn?.call(server, 'CloseNotification', 'u', [id]).catch(() => {});
    }
  }

  async #capabilities(): Promise<string[]> {
    const [capabilities] = await (await this.bus.get()).call(server, 'GetCapabilities');
    return capabilities as string[];
  }

  async #listen(connection: BusConnection): Promise<void> {
    if (this.#listeningOn === connection) return;
    // Set before the first await, so a second show on this connection does not subscribe again and
    // make each click count twice.
    this.#listeningOn = connection;
    this.#shown.clear();
    const source = { sender: server.destination, ...object };
    await connection.listen({ ...source, member: 'ActionInvoked' }, ([id, action]) => {
      const options = this.#shown.get(id as number);
      if (action === defaultAction) options?.onClick();
      else options?.onAction?.(action as string);
    });
    await connection.listen({ ...source, member: 'NotificationClosed' }, ([id]) => {
      this.#shown.delete(id as number);
    });
  }
}

function hintsOf({ silent, iconRgba }: NotificationOptions): Record<string, Variant> {
  const hints: Record<string, Variant> = { 'suppress-sound': new Variant('b', silent) };
  if (iconRgba) {
    // A view of the same memory; offset and length matter because the array may be part of a
    // larger buffer.
    const pixels = Buffer.from(iconRgba.buffer, iconRgba.byteOffset, iconRgba.byteLength);
    // A row takes 64 × 4 = 256 bytes, so a whole icon is 64 × 256 = 16384 bytes.
    const image = [iconSize, iconSize, iconSize * 4, true, 8, 4, pixels];
    hints['image-data'] = new Variant('(iiibiiay)', image);
  }
  return hints;
}

function escapeMarkup(text: string): string {
  // The ampersand goes first, or the one in a fresh &lt; would be escaped again into &amp;lt;.
  return text.replaceAll('&', '&amp;').replaceAll('<', '&lt;').replaceAll('>', '&gt;');
}
