/*
 * Lists the settings sections in display order, some with a condition on what the platform can do.
 */
import {
  AppWindow,
  Bell,
  Eye,
  FileText,
  HardDrive,
  Info,
  Keyboard,
  type LucideIcon,
  ShieldCheck,
  UserRound,
  Volume2,
} from 'lucide-react';
import type { SettingsSectionId } from '../core/page-actions';
import type { PlatformCapabilities } from '../platform/platform';

export interface SettingsSection {
  readonly id: SettingsSectionId;
  readonly label: string;
  readonly icon: LucideIcon;
  /**
   * Left out for a section that doesn't depend on the platform.
   */
  readonly isOffered?: (capabilities: PlatformCapabilities) => boolean;
}

/**
 * The settings dialog falls back to the first entry it may show, so the list should begin with one
 * that has no condition, as 'profile' does. The 'security' entry has no condition here, but the
 * dialog drops it when it gets no content for it.
 */
export const settingsSections: readonly SettingsSection[] = [
  { id: 'profile', label: 'Профиль', icon: UserRound },
  { id: 'privacy', label: 'Приватность', icon: Eye },
  { id: 'sound', label: 'Звук', icon: Volume2 },
  {
    id: 'keybindings',
    label: 'Настройка клавиш',
    icon: Keyboard,
    isOffered: ({ globalKeybindings }) => globalKeybindings,
  },
  { id: 'notifications', label: 'Уведомления', icon: Bell },
  { id: 'application', label: 'Настройки приложения', icon: AppWindow },
  {
    id: 'memory',
    label: 'Управление памятью',
    icon: HardDrive,
    // Offered in the browser only, whatever other capabilities are reported.
    isOffered: ({ kind }) => kind === 'web',
  },
  { id: 'security', label: 'Безопасность', icon: ShieldCheck },
  { id: 'legal', label: 'Согласия и документы', icon: FileText },
  { id: 'about', label: 'О приложении', icon: Info },
];
