/*
 * Supplies the table of release notes from which summaries are made by default.
 */
import type { DesktopReleaseNote } from '../bridge/types';
export const DESKTOP_RELEASE_NOTES: readonly DesktopReleaseNote[] = [];
