/*
 * Looks up an icon by kind and hides it from screen readers, so the meaning has to come from text
 * nearby.
 */
import { Folder, Hash, MessageCircle, Users, Volume2 } from 'lucide-react';

const ICONS: Readonly<Record<string, typeof Hash>> = {
  chat: MessageCircle,
  community: Users,
  category: Folder,
  'voice-channel': Volume2,
};

/** Text channels, and anything unknown, are "#". */
export function WorkspaceResultIcon({ kind }: { kind: string }) {
  const Icon = ICONS[kind] ?? Hash;
  return <Icon size={18} aria-hidden="true" />;
}
