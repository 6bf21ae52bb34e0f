import { createContext, useContext } from 'react';

/** A person as a row or card knows them. */
export interface PersonReference {
  userId: string;
  displayName: string;
  avatarUrl?: string | null;
}

export type SettingsSectionId =
  | 'profile'
  | 'security'
  | 'privacy'
  | 'sound'
  | 'keybindings'
  | 'notifications'
  | 'application'
  | 'memory'
  | 'about'
  | 'legal';

/** What any part of the page may ask of the whole window. The shell does it; features need not know each other. */
export interface PageActions {
  openChat(chatId: string, messageId?: string): void;
  /** Opens the chat with this person, or an empty conversation that becomes one with the first message. */
  openPerson(person: PersonReference): void;
  /** Puts the focus into the open chat's text field, as soon as it is there. */
  focusTextField(): void;
  /** `voiceChannelName` is the voice channel where the person was met. */
  openProfile(userId: string, voiceChannelName?: string): void;
  /** With `accept` the user has seen already where the invitation leads, and goes there at once. */
  openInvite(token: string, accept?: boolean): void;
  openChannel(communityId: string, channelId?: string): void;
  /** Like `openChannel`, but leaves the focus where it is. */
  showChannel(communityId: string, channelId: string): void;
  openSettings(section?: SettingsSectionId): void;
  /** Shows how a new computer gets access to protected chats. */
  confirmDevice(): void;
  /** `link` is the id in a meeting's link; without it the user creates a meeting or returns to theirs. */
  openMeeting(link?: string): void;
  joinVoice(communityId: string, channelId: string): void;
  /** Missing where the window can't do it; then nothing offers it. */
  startCall?(chatId: string, person: PersonReference): void;
}

export const PageActionsContext = createContext<PageActions | null>(null);

export function usePageActions(): PageActions {
  const actions = useContext(PageActionsContext);
  if (!actions) throw new Error('This element belongs inside the workspace');
  return actions;
}
