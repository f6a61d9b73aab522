// Small services that the page itself needs from the beginning.
import { focusManager } from '@tanstack/react-query';
import { getActivePubkey, subscribeActivePubkey } from '#src/core/config/active-account.ts';
import { isAndroid, isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { isDesktopShell } from '#src/core/desktop/desktop-shell.ts';
import { onDeviceFull } from '#src/core/store/unstored-items.ts';
import { onAppStateChange } from '#src/core/sync/app-state.ts';
import { lazyModule, setNeededLoader } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { startWithPage } from '#src/shell/ui/parts/page-wave.ts';
import { withStaleChunkReload } from '#src/shell/ui/parts/stale-build.ts';

const TEXTS = messageDescriptorMap({
  full: { id: 'deviceFull.title', defaultMessage: 'This device is full' },
  makeRoom: {
    id: 'deviceFull.makeRoom',
    defaultMessage: 'New messages can’t be kept here. Delete some files, and they are saved by themselves.',
  },
});

/** On phones, the page counts as focused while its app is in the foreground. */
export const watchPhoneFocus = (): Release => onAppStateChange((isActive) => focusManager.setFocused(isActive));

/** Marks the phone shell with a class for the styles. Scripts use `isNativePlatform`. */
export function markPhoneShell(): void {
  if (isNativePlatform()) document.documentElement.classList.add('native');
}

/** The page of an installed app doesn't scroll, but an on-screen keyboard can leave it shifted. */
export function watchKeyboardShift(): Release {
  if (!document.documentElement.classList.contains('standalone')) return () => {};
  const reset = () => window.scrollTo(0, 0);
  window.addEventListener('focusout', reset);
  return () => window.removeEventListener('focusout', reset);
}

/**
 * Asks the browser not to clear the device database when storage runs low. Firefox prompts the user for this, so it
 * waits until they have signed in. Android apps need no permission.
 */
export function keepStorage(): Release | void {
  if (isAndroid() || !navigator.storage?.persist) return undefined;
  const ask = async () => {
    if (getActivePubkey() && !(await navigator.storage.persisted())) await navigator.storage.persist();
  };
  const askQuietly = () => void ask().catch(() => {}); // The database also works without it.
  askQuietly();
  return subscribeActivePubkey(askQuietly);
}

/** Shown once per visit. Everything keeps working, and is stored as soon as there is space. */
export function toastDeviceFull(): Release {
  const stop = onDeviceFull(() => {
    stop();
    toast({ title: translate(TEXTS.full), description: translate(TEXTS.makeRoom), variant: 'destructive' });
  });
  return stop;
}

/** If a script is missing on the server, the page reloads when the user needs that script, and never before. */
export const healMissingModules = (): void => setNeededLoader((load) => withStaleChunkReload(load)());

const loadFullscreenNotice = lazyModule('elsewhere', () => import('./fullscreen-notice.ts'));

/** Only the desktop shell has a window whose own buttons are hidden in full screen. */
export const showFullscreenHint = (): Release =>
  isDesktopShell() ? startWithPage(loadFullscreenNotice.ahead, ({ watchFullscreen }) => watchFullscreen()) : () => {};

/** For the developer console: `await __sarvikDbCensus()`. */
export function exposeStorageCensus(): Release {
  const page = globalThis as { __sarvikDbCensus?: () => Promise<unknown> };
  page.__sarvikDbCensus = async () => (await import('#src/core/store/storage-census.ts')).printStorageCensus();
  return () => delete page.__sarvikDbCensus;
}
