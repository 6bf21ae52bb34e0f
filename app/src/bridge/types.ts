/** The records that cross the bridge. Free of page and host types, since both sides import them. */

import type { DeviceInputSettings, Keybinding, KeybindingAction } from '@nadri/shared/input/keybindings';

export type { PreviewResource } from '@nadri/shared/e2ee/link-preview';

export interface StoredSession {
  accessToken: string;
  refreshToken: string;
}

// Closing and desktop settings

export const CLOSE_BEHAVIORS = ['ask', 'quit', 'minimize_to_tray'] as const;
export type CloseBehavior = (typeof CLOSE_BEHAVIORS)[number];

export const CLOSE_DIALOG_ACTIONS = ['cancel', 'quit', 'minimize_to_tray'] as const;

export interface CloseDialogResult {
  action: (typeof CLOSE_DIALOG_ACTIONS)[number];
  remember: boolean;
}

export interface CloseActionResponse {
  ok: boolean;
  error?: string;
}

export interface LaunchAtLoginResult {
  enabled: boolean;
  ok: boolean;
  /** A text for the user. */
  error?: string;
}

// Updates

export type UpdateStage =
  'idle' | 'checking' | 'available' | 'not-available' | 'downloading' | 'downloaded' | 'error' | 'disabled';

export type UpdateCheckReason = 'manual' | 'startup' | 'foreground' | 'periodic';

export interface DesktopReleaseNote {
  version: string;
  title: string;
  sections: { title: string; items: string[] }[];
}

export interface PostUpdateSummary {
  fromVersion: string;
  toVersion: string;
  /** Oldest first. */
  releases: DesktopReleaseNote[];
}

export interface DesktopUpdateState {
  stage: UpdateStage;
  currentVersion: string;
  /** Grows by one with every change. */
  revision: number;
  checkReason?: UpdateCheckReason;
  notificationSuppressed?: boolean;
  message?: string;
  availableVersion?: string;
  releaseName?: string;
  releaseNotes?: string;
  percent?: number;
  transferred?: number;
  total?: number;
  bytesPerSecond?: number;
  postUpdateSummary?: PostUpdateSummary;
}

export const DELIVERED_UPDATE_STAGES = ['available', 'downloading', 'downloaded', 'error'] as const;
export type DeliveredUpdateStage = (typeof DELIVERED_UPDATE_STAGES)[number];

// Input settings and global input

export {
  type DeviceInputSettings,
  KEYBINDING_ACTIONS,
  type Keybinding,
  type KeybindingAction,
  type MicrophoneActivationMode,
} from '@nadri/shared/input/keybindings';

export interface InputSettingsUpdateResult {
  ok: boolean;
  /** The new settings, when `ok`. */
  settings?: DeviceInputSettings;
  /** The other action that has this binding already. */
  conflictAction?: KeybindingAction;
  reason?: 'missing-push-to-talk-binding';
}

export interface KeybindingCaptureResult {
  action: KeybindingAction;
  status: 'captured' | 'conflict' | 'cancelled';
  binding?: Keybinding;
  conflictAction?: KeybindingAction;
}

export interface GlobalInputStatus {
  running: boolean;
  error?: string;
}

// Notifications and sounds

export interface DesktopNotificationPayload {
  kind: 'message' | 'image' | 'file' | 'call' | 'stream';
  title: string;
  body: string;
  chatId?: string;
  communityId?: string;
  channelId?: string;
  userId?: string;
  publicationId?: string;
  eventId?: string;
}

export interface StreamNotificationTarget {
  channelId: string;
  communityId: string;
  userId: string;
}

export const SYSTEM_SOUND_NAMES = [
  'calling',
  'incoming',
  'unavailable',
  'start',
  'call-end',
  'voice-join',
  'self-voice-connected',
  'self-voice-disconnected',
  'voice-leave',
  'voice-stream',
] as const;
export type SystemSoundName = (typeof SYSTEM_SOUND_NAMES)[number];

export interface AudioOutputUnmuteResult {
  wasMuted: boolean;
  isMuted: boolean;
}

// Attachments and files

export interface AttachmentSaveRequest {
  url: string;
  suggestedName: string;
}

export interface DecryptedAttachmentSaveRequest {
  bytes: Uint8Array;
  suggestedName: string;
}

export interface S3PartUploadRequest {
  requestId: string;
  url: string;
  body: Uint8Array;
}

export interface AttachmentSaveResult {
  saved: boolean;
  filePath?: string;
}

export interface RecoveryFileSaveResult {
  saved: boolean;
}

// Viewer windows and screen sources

export interface DesktopViewerImage {
  id: string;
  kind?: 'image' | 'video';
  url: string;
  /** Videos only. */
  playbackUrl?: string;
  /** Videos only. */
  posterUrl?: string;
  /** A preview that the main page has loaded already, with the address it was made from. */
  previewUrl?: string;
  previewResourceUrl?: string;
  alt: string;
  mimeType?: string;
  width?: number;
  height?: number;
}

export interface DesktopImageViewerOpenPayload {
  images: DesktopViewerImage[];
  activeIndex: number;
}

/** What the image viewer page sees: never the address of an item, which it asks for one at a time. */
export interface DesktopImageViewerState {
  images: {
    id: string;
    kind: 'image' | 'video';
    posterUrl?: string;
    previewUrl?: string;
    /** The preview can stand for the whole image. */
    previewMatchesOriginal?: boolean;
    alt: string;
    mimeType?: string;
    width?: number;
    height?: number;
  }[];
  activeIndex: number;
  revision: number;
}

export interface StreamViewerOpenPayload {
  streamId: string;
  title: string;
  channelName: string;
}

export interface DisplayMediaSource {
  id: string;
  type: 'screen' | 'window';
  name: string;
  /** Data URLs. */
  thumbnail: string;
  appIcon: string | null;
}

// Telemetry

export interface RuntimeResourceMetrics {
  process_cpu_percent?: number;
  process_memory_mb?: number;
  gpu_video_encode_utilization_percent?: number;
  gpu_3d_utilization_percent?: number;
  gpu_encode_utilization_percent?: number;
}

export interface RuntimeTelemetryDiagnostics {
  shell_version?: string;
  chromium_version?: string;
  script_runtime_version?: string;
  windows_version?: string;
  chromium_feature_platform_h264_cbp_encoding?: boolean;
  gpu_feature_video_encode?: string;
  video_encode_accelerator_availability?: string;
  h264_encode_profiles?: string;
  gpu_adapter_vendor_id?: number;
  gpu_adapter_device_id?: number;
  gpu_adapter_active?: boolean;
  gpu_driver_vendor?: string;
  gpu_driver_version?: string;
  gpu_adapter_description?: string;
  gpu_aux_software_rendering?: boolean;
  gpu_aux_video_decode_accelerator_flags?: number;
}

// Editing

export const EDITOR_COMMANDS = ['undo', 'redo', 'cut', 'copy', 'paste', 'selectAll'] as const;
export type EditorCommand = (typeof EDITOR_COMMANDS)[number];
