// Someone's theme, tried on for a moment. It changes what is drawn and nothing that is stored.
import { useSyncExternalStore } from 'react';
import type { CustomTheme } from '#src/core/config/app-config.ts';
import type { Release } from '#src/core/contracts/release.ts';

export interface ThemePreview {
  readonly config: CustomTheme;
}

let preview: ThemePreview | undefined;
const listeners = new Set<() => void>();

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

export function subscribeThemePreview(listener: () => void): Release {
  const own = () => listener();
  listeners.add(own);
  return () => void listeners.delete(own);
}

export const useThemePreview = (): ThemePreview | undefined =>
  useSyncExternalStore(subscribeThemePreview, getThemePreview);

function notify(): void {
  for (const listener of listeners) listener();
}
