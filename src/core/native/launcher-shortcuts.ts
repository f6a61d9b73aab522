// The conversations in the menu of Android's launcher icon.
import { isAndroid } from '../config/platform.ts';
import { nativePlugin } from './native-plugin.ts';

export const SHARE_TARGET_PLUGIN = 'ShareTarget';

const DEFAULT_MAX_SHORTCUTS = 8;

export interface LauncherShortcut {
  /** The path that the shortcut opens. */
  readonly id: string;
  readonly label: string;
  readonly iconUrl?: string | undefined;
}

const shareTarget = nativePlugin<{
  getMaxShortcuts(): Promise<{ max: number }>;
  publishShortcuts(options: { shortcuts: readonly LauncherShortcut[] }): Promise<void>;
  clearShortcuts(): Promise<void>;
}>(SHARE_TARGET_PLUGIN);

export async function getMaxLauncherShortcuts(): Promise<number> {
  try {
    const { max } = await shareTarget.getMaxShortcuts();
    return Number.isFinite(max) && max > 0 ? max : DEFAULT_MAX_SHORTCUTS;
  } catch {
    return DEFAULT_MAX_SHORTCUTS;
  }
}

/** Replaces all previous shortcuts. Rejects when the shell does. */
export const publishLauncherShortcuts = (shortcuts: readonly LauncherShortcut[]): Promise<void> =>
  shareTarget.publishShortcuts({ shortcuts });

export async function clearLauncherShortcuts(): Promise<void> {
  if (isAndroid()) await shareTarget.clearShortcuts().catch(() => {}); // The next sign-in replaces them.
}
