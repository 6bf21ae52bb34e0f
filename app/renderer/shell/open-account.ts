/*
 * Builds everything one signed-in account needs and returns it with the means to start it, to
 * finish pending work and to forget it. The pieces refer to each other in circles, so many of them
 * get arrow functions that name constants declared further down; such a callback may run only
 * after that declaration has been passed. Values handed over directly fix the order of the rest.
 * One runtime and one set of transport services are shared by chats, security and message
 * encryption. Control then goes through a single list of parts, which start and forget both walk.
 */
import type { User } from '@nadri/api-client';
import { sendFailureCode } from '@nadri/shared/chat/send-failure';
import { decryptAttachment } from '@nadri/shared/e2ee/attachment-encryption';
import type { StoreApi } from 'zustand/vanilla';
import { AccountCalls } from '../calls/account-calls';
import { type AccountChats, openChats } from '../chats/open-chats';
import { SavedChats } from '../chats/saved-chats';
import { Communities } from '../communities/communities';
import { ManagedChats } from '../communities/managed-chats';
import { encryptedAttachmentUrl } from '../content/register-encrypted-attachment';
import type { AccountPart } from '../core/account-part';
import type { AccountServices } from '../core/account-services';
import { guardedLocalStorage } from '../core/guarded-storage';
import { connectionTelemetry, uploadPartThroughPlatform } from '../core/page-services';
import { type PageSignals, pageSignals } from '../core/page-signals';
import type { RealtimeClient } from '../core/realtime-client';
import { within } from '../core/time-limit';
import { accountRuntime, accountTransportServices } from '../e2ee/account-runtime';
import { CryptoTransport } from '../e2ee/crypto-transport';
import { createProtectedChats, type ProtectedChats } from '../e2ee/protected-chats';
import { SelfGroupTransport } from '../e2ee/self-group-transport';
import { pageServices } from '../e2ee/transport-services';
import { AccountAttachments } from '../messages/account-attachments';
import { People } from '../people/people';
import { Relationships } from '../people/relationships';
import type { PlatformAdapter } from '../platform/platform';
import { openSecurity, type Security } from '../security/security';
import { profileSaved } from '../settings/profile/profile-form';
import { AccountVoice } from '../voice/account-voice';
import { Stage } from '../voice/stage/stage';
import { AccountStreamingTelemetry } from '../voice/telemetry/account-streaming-telemetry';
import { BrowserHistory } from './browser/browser-history';
import { BusyState } from './browser/busy-state';
import { InstallationActivity } from './browser/installation-activity';
import { PushNavigation } from './browser/push-navigation';
import { PushRegistration } from './browser/push-registration';
import { CommunityPlace } from './community-place';
import { Invitation } from './invitation';
import { Links } from './links';
import { LiveSessions } from './live-sessions/live-sessions';
import { LiveTab } from './live-sessions/live-tab';
import { ShareNotices } from './share-notices';
import { Navigation } from './window/navigation';
import { pageScreen } from './window/screen';

/**
 * Limit that finish() puts on the closing backup, so that a long flush does not hold it up beyond
 * five seconds.
 */
const LAST_BACKUP_MS = 5_000;

/** Everything that lives as long as one account is signed in. */
export interface Account extends AccountPart {
  readonly userId: string;
  /** Resolves once everything that the user has written and that can go out now is at the service. */
  finish(): Promise<void>;
  readonly services: AccountServices;
  readonly protectedChats: ProtectedChats;
  readonly people: People;
  readonly relationships: Relationships;
  readonly chats: AccountChats;
  readonly communities: Communities;
  readonly security: Security;
  readonly navigation: Navigation;
  readonly invitation: Invitation;
  readonly attachments: AccountAttachments;
  readonly calls: AccountCalls;
  readonly voice: AccountVoice;
  readonly sessions: LiveSessions;
  readonly stage: Stage;
  forget(): Promise<void>;
}

/**
 * What openAccount takes from outside besides the user and the services. The one realtime client
 * is passed on to every piece here that listens to the service.
 */
export interface AccountSurroundings {
  readonly platform: PlatformAdapter;
  readonly realtime: RealtimeClient;
  readonly baseUrl: string;
}

/**
 * Builds without starting: the listed parts begin their work when start() of the returned account
 * is called. The subscriptions to the outbox, the uploads and the composers are the exception,
 * since they are made during this call.
 */
export function openAccount(
  user: User,
  services: AccountServices,
  { platform, realtime, baseUrl }: AccountSurroundings,
): Account {
  const userId = user.id;
  const runtime = accountRuntime(platform, services);
  const { offline } = platform;
  // The spread has to come first, so that this account's own isOnline replaces the one of the
  // page.
  const signals: PageSignals = { ...pageSignals, isOnline: services.isOnline };
  const managedChats = new ManagedChats({
    communitiesApi: services.communitiesApi,
    realtime,
    // Asked for on each call, because communities is declared below and reading it while this
    // constructor runs would throw.
    communities: () => communities.state.getState().communities,
    // Picks the groups that are still enrolling. Of a direct chat and a group in 'e2ee_enrolling'
    // and a second group in another mode, only the id of the first group is returned.
    newGroupIds() {
      const { chats: listed, chatCryptoModes } = chats.list.state.getState();
      const isNew = (id: string) => chatCryptoModes[id] === 'e2ee_enrolling';
      return listed.filter(({ id, type }) => type === 'group' && isNew(id)).map(({ id }) => id);
    },
    isMessengerChat: (chatId) => navigation.knowsChat(chatId),
  });
  // The same object goes to the transport of the protected chats, to that of the self group and to
  // security, so a callback changed here changes all three.
  const transportServices = accountTransportServices(pageServices, services, {
    // Ends the offline session only if it belongs to the given account. Without offline support
    // the comparison is with undefined and nothing happens.
    endOfflineSession(id) {
      if (offline?.offlineAccountUserId() === id) offline.endOfflineSession();
    },
    partnerOf: (...asked) => chats.list.partnerOf(...asked),
    chatsToSetUp: managedChats,
    // Wraps the page's own preparation. Each image among the encrypted objects is decrypted again
    // and kept under the URL of its encrypted attachment; other types are skipped. The decryption
    // is awaited without a catch, so a picture that cannot be decrypted fails the whole
    // preparation.
    async prepareAttachment(chatId, item) {
      const prepared = await pageServices.prepareAttachment(chatId, item);
      for (const { envelope, ciphertext } of prepared.objects) {
        if (envelope.type !== 'image') continue;
        const picture = await decryptAttachment(ciphertext, envelope);
        attachments.blobs.keep(encryptedAttachmentUrl(baseUrl, envelope), picture);
      }
      return prepared;
    },
  });
  const protectedChats = createProtectedChats(
    () => new CryptoTransport(runtime, userId, baseUrl, transportServices),
  );
  const attachments = new AccountAttachments({
    services,
    platform,
    realtime,
    uploadPart: uploadPartThroughPlatform,
    showError: (text) => navigation.showError(text),
  });

  const savedChats =
    offline &&
    new SavedChats({
      user,
      offline,
      protectedChats,
      // Gives null while this device's own place is not active, so a caller has to expect that no
      // trusted device id exists yet.
      async trustedDeviceId() {
        const { id, isActive } = await security.createTransport().ownPlace();
        return isActive ? id : null;
      },
      onTrusted: (listener) =>
        security.trust.state.subscribe(({ deviceTrusted }, before) => {
          // Reacts to the step from untrusted to trusted and not to the state itself: false to
          // true calls the listener, a later update that leaves it true does not.
          if (deviceTrusted && !before.deviceTrusted) listener();
        }),
    });
  // Files and voice notes are in no outbox.
  const sendAttachments: ProtectedChats['sendAttachments'] = (...message) =>
    protectedChats.sendAttachments(...message).catch((error) => {
      // Only a refusal refreshes the relationships. The error is thrown on in either case, so the
      // sender still learns that the message failed.
      if (sendFailureCode(error) === 'SEND_FORBIDDEN') relationships.refreshShown();
      throw error;
    });
  // Gets the protected chats with sendAttachments replaced by the wrapper above. The replacement
  // has to stand after the spread, or the plain method would win and refusals of files would go
  // unnoticed.
  const chats = openChats({
    user,
    services,
    protectedChats: { ...protectedChats, sendAttachments },
    platform,
    realtime,
    baseUrl,
    signals,
    savedChats,
    runtime,
    // Every call makes a new transport, though all of them work on the same runtime and transport
    // services.
    selfGroup: () => new SelfGroupTransport(runtime, userId, baseUrl, transportServices),
    uploads: attachments.uploads,
    uploadPart: uploadPartThroughPlatform,
    channelName: (chatId) => communities.channelName(chatId),
    channels: {
      find: (chatId) => communities.channelOf(chatId),
      refresh: (chatId) => communities.refreshChannel(chatId),
    },
    // A chat for which partnerOf() names nobody passes without a check. Otherwise a rejection from
    // the relationships reaches whoever wanted to write.
    async assertMayWrite(chatId) {
      const partnerId = chats.list.partnerOf(chatId);
      if (partnerId) await relationships.assertMayWrite(partnerId);
    },
    plainHistoryPurged: () => attachments.forgetPlainHistory(),
  });
  const people = new People({ userId, realtime, list: chats.list.state });
  // Hands the id of the finished upload's message to the conversation of its chat, which then
  // waits for that message as sent.
  attachments.uploads.onCompleted(({ job, messageId }) =>
    chats.conversation(job.chatId).awaitSent(messageId),
  );
  const security: Security = openSecurity({
    signals,
    userId,
    runtime,
    transportServices,
    protectedChats,
    platform,
    realtime,
    historyChanged: () => chats.cryptoReady(),
  });
  // Has to be built before communities, links, sessions and stage, because they are given its
  // methods as values and not through callbacks that look it up later.
  const navigation = new Navigation({ chats, screen: pageScreen });
  const { communitiesApi, usersApi, chatsApi } = services;
  const communities = new Communities({
    userId,
    communitiesApi,
    realtime,
    storage: guardedLocalStorage,
    isMessengerChat: navigation.knowsChat,
    isBeingRead: chats.isVisible,
    // Read at the moment of the question, so a window that has changed to or from the phone layout
    // since gets the current answer.
    opensChannelByItself: () => navigation.state.getState().layout !== 'phone',
    onOpenCommunityGone: navigation.leaveCommunities,
    // Disconnects only if the current voice channel is among those given. In channel b, the list
    // a, b hangs up and the list a alone does nothing. A failing disconnect is ignored here, as
    // nobody waits for it.
    hangUp: (channelIds) => {
      const { channelId } = voice.session;
      if (channelId && channelIds.includes(channelId)) void voice.session.disconnect().catch(() => {});
    },
    onChatsLeft: (chatIds) => void protectedChats.noteLeft(chatIds).catch(() => {}),
    admitBeforeLeaving: protectedChats.admitBeforeLeaving,
    allSent: (chatIds) => chats.allSent(chatIds),
  });
  const relationships = new Relationships({
    chatsApi,
    usersApi,
    checkPartner: (...asked) => chats.list.checkPartner(...asked),
    refreshChats: () => chats.list.refresh(),
  });
  /** Whoever was just refused may be able to ask for a conversation. */
  const lookWhenMore = <T>({ subscribe }: Pick<StoreApi<T>, 'subscribe'>, count: (state: T) => number) =>
    subscribe((state, before) => {
      // Only a growing count matters: from 1 to 2 refusals refreshes, from 2 to 1 after an item
      // has gone does not. An update that removes one and adds another leaves the count equal and
      // is passed over.
      if (count(state) > count(before)) relationships.refreshShown();
    });
  // Counts refusals alone, so a message that failed for another reason does not cause a refresh.
  lookWhenMore(
    chats.outbox.state,
    ({ items }) => items.filter(({ failureCode }) => failureCode === 'SEND_FORBIDDEN').length,
  );
  // Any upload in error counts here, whatever the reason for its failure.
  lookWhenMore(
    attachments.uploads.state,
    ({ jobs }) => jobs.filter(({ status }) => status === 'error').length,
  );
  // Those of plain chats, which go neither way.
  lookWhenMore(chats.composers.state, ({ failedVoiceNotes }) => failedVoiceNotes);
  const invitation = new Invitation({ communitiesApi, navigation });
  const links = new Links({
    usersApi,
    chatsApi,
    protectedChats,
    platform,
    navigation,
    openInvite: invitation.open,
    leaveStage: () => stage.show(null),
    // True only for an incoming call in this very chat; an outgoing call, or one that rings in
    // another chat, gives false.
    isRinging: (chatId) => {
      const call = calls.direct.state.getState();
      return call.status === 'incoming' && call.chatId === chatId;
    },
    // Passed as a function because the value is to be read anew at each question instead of being
    // fixed while the account opens.
    isSavedOnly: () => services.savedOnly,
  });
  const calls = new AccountCalls({
    callsApi: services.callsApi,
    realtime,
    platform,
    telemetry: connectionTelemetry,
  });
  const streaming = new AccountStreamingTelemetry({ account: services, baseUrl, platform });
  // Shared by voice, which asks it whether another tab is talking, and by the sessions. Direct
  // calls get a LiveTab of their own, marked 'call'.
  const tab = new LiveTab(userId);
  const voice = new AccountVoice({
    userId,
    communitiesApi,
    realtime,
    platform,
    telemetry: connectionTelemetry,
    streaming,
    isTalkingElsewhere: tab.isTakenElsewhere,
  });
  // Needs calls and voice to exist already, since calls.direct and voice.session are read right
  // here.
  const sessions = new LiveSessions(calls.direct, {
    userId,
    realtime,
    platform,
    voice: voice.session,
    tab,
    callTab: new LiveTab(userId, 'call'),
    isMeetingOpen: navigation.isMeetingOpen,
    showError: navigation.showError,
  });

  const stage = new Stage({
    voice: voice.session,
    platform,
    telemetry: streaming,
    openChannel: navigation.openChannel,
    // Joining from the stage goes through the sessions and not straight to voice.session.
    join: (channelId) => sessions.joinVoiceChannel(channelId),
  });
  const place = new CommunityPlace(navigation, communities, stage, window);
  const shareNotices = new ShareNotices({
    stage,
    voice: communities.voice,
    navigation,
    communitiesApi,
    platform,
  });

  // The order here is the order of starting, and the reverse of it the order of stopping. A new
  // part belongs after those it relies on while it starts. One without a forget method is allowed,
  // as the entry with nothing but start shows.
  const parts: AccountPart[] = [
    people,
    relationships,
    chats,
    security.trust,
    // A chat that stopped at somebody's new keys goes on once they are confirmed, perhaps on another device.
    { start: () => security.onContactsChanged(chats.refreshShown) },
    attachments,
    navigation,
    communities,
    managedChats,
    place,
    links,
    calls,
    voice,
    sessions,
    stage,
    shareNotices,
  ];
  // Added behind the common parts, so these start after them and are stopped before them.
  if (platform.webApp) {
    parts.push(
      new BrowserHistory(navigation, communities, {
        userId,
        isSavedOnly: () => services.savedOnly,
        trace: platform.webPush?.trace,
      }),
      new BusyState(platform.webApp, {
        call: calls.direct,
        voice: voice.session,
        uploads: attachments.uploads.state,
        composers: chats.composers.state,
        outbox: chats.outbox.state,
        navigation: navigation.state,
        trust: security.trust.state,
      }),
    );
  }
  const { webPush } = platform;
  // Depends on web push alone and not on the web app check above, so either group can be present
  // without the other.
  if (webPush) {
    const { webPushApi } = services;
    const { trust } = security;
    parts.push(
      new PushRegistration({
        userId,
        webPush,
        webPushApi,
        chatsApi,
        realtime,
        protectedChats,
        list: chats.list,
        signals,
        trust,
      }),
      new InstallationActivity({
        webPush,
        webPushApi,
        realtime,
        list: chats.list,
        communities: communities.state,
        navigation,
      }),
      new PushNavigation({
        userId,
        webPush,
        realtime,
        protectedChats,
        chats,
        chatsApi,
        relationships,
        links,
        navigation,
      }),
    );
  }
  return {
    userId,
    services,
    protectedChats,
    people,
    relationships,
    chats,
    communities,
    security,
    navigation,
    invitation,
    attachments,
    calls,
    voice,
    sessions,
    stage,
    start() {
      // Each start returns its own cleanup. With parts A, B and C the returned function runs those
      // of C, B and A, so a part stops while the ones started before it still run.
      const stops = parts.map((part) => part.start());
      return () => {
        for (const stop of stops.reverse()) stop();
      };
    },
    // Messages, uploads and the profile go first and side by side; if one of them rejects,
    // finish() rejects before drafts and backup. The drafts are then written before the flush. A
    // backup that fails or exceeds its limit is swallowed and does not make finish() fail.
    async finish() {
      await Promise.all([chats.everythingSent(), attachments.uploads.allSent(), profileSaved()]);
      await chats.writeDrafts();
      // A long history takes minutes, and has been kept before.
      await within(LAST_BACKUP_MS, security.createTransport().flush()).catch(() => {});
    },
    // Waits for every part even if some reject, so one failing part neither cuts the others short
    // nor makes the whole call reject.
    async forget() {
      await Promise.allSettled(parts.map((part) => part.forget?.()));
    },
  };
}
