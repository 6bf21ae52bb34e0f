/*
 * Holds the settings in memory and mirrors each change to a JSON file. The constructor reads the
 * file once; later reads are answered from memory. Both setters normalize their input and end in
 * the same private step, which writes the whole object.
 */
import { isPlainRecord } from '@nadri/shared/values';
import { type CloseBehavior, normalizeCloseBehavior } from './app-close-types';
import { readJsonFile, writeJsonFile } from './json-file';

export interface DesktopSettings {
  closeBehavior: CloseBehavior;
  /** Mirrors the operating system's login item; never drives it. */
  launchAtLogin: boolean;
}

/** Keeps "desktop-settings.json". A failed write is reported, and the new values hold for this run. */
export class DesktopSettingsStore {
  private settings: DesktopSettings;

  constructor(
    private readonly filePath: string,
    private readonly onWriteError: (error: unknown) => void = () => {},
  ) {
    const stored = readJsonFile(filePath);
    // A file without a record in it, such as null or a list, gives the defaults field by field.
    const fields = isPlainRecord(stored) ? stored : {};
    this.settings = {
      closeBehavior: normalizeCloseBehavior(fields['closeBehavior']),
      launchAtLogin: fields['launchAtLogin'] === true,
    };
  }

  get(): DesktopSettings {
    // A copy, so that a caller who changes it doesn't change the settings held here.
    return { ...this.settings };
  }

  setCloseBehavior(value: unknown): CloseBehavior {
    const closeBehavior = normalizeCloseBehavior(value);
    this.store({ ...this.settings, closeBehavior });
    return closeBehavior;
  }

  setLaunchAtLogin(value: unknown): boolean {
    const launchAtLogin = value === true;
    this.store({ ...this.settings, launchAtLogin });
    return launchAtLogin;
  }

  private store(settings: DesktopSettings): void {
    // Set before the write, so that the new values hold even when it throws.
    this.settings = settings;
    try {
      writeJsonFile(this.filePath, settings);
    } catch (error) {
      this.onWriteError(error);
    }
  }
}
