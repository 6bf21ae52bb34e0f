import type { CommunitiesServices } from '../communities';

/** What communities ask of a page on which nothing happens but what the test does. */
export const quietPage = {
  realtime: { connected: false, on() {}, off() {} } as never,
  storage: { getItem: () => null, setItem() {}, removeItem() {} },
  isMessengerChat: () => false,
  isBeingRead: () => false,
  opensChannelByItself: () => true,
  onOpenCommunityGone() {},
  hangUp() {},
  onChatsLeft() {},
  admitBeforeLeaving: async () => true,
  allSent: async () => {},
} satisfies Partial<CommunitiesServices>;
