// A temporary preview of a theme. Affects only the display, not the stored settings.
import { useSyncExternalStore } from 'react';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';

export interface ThemePreview {
  readonly config: CustomTheme;
}

let preview: ThemePreview | undefined;
const changes = new Listeners();

export const getThemePreview = (): ThemePreview | undefined => preview;

export function startThemePreview(config: CustomTheme): void {
  preview = { config };
  notify();
}

export function clearThemePreview(): void {
  if (!preview) return;
  preview = undefined;
  notify();
}

const subscribeThemePreview = (listener: () => void): Release => changes.subscribe(listener);

export const useThemePreview = (): ThemePreview | undefined =>
  useSyncExternalStore(subscribeThemePreview, getThemePreview);

function notify(): void {
  changes.notify();
}
