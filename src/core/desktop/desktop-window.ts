// The desktop shell's window: visibility, app updates, deep links, badge and attention requests.
import type { Release } from '../contracts/release.ts';
import { askDesktop, getDesktopShell, listenToDesktop, notifyDesktop } from './desktop-shell.ts';

/** Notifies when the computer wakes from sleep. */
export const onDesktopResume = (listener: () => void): Release => listenToDesktop('onResume', listener);
export const onDesktopWindowVisibility = (listener: (visible: boolean) => void): Release =>
  listenToDesktop('onWindowVisibility', listener);
export const onDesktopWindowHidden = (listener: () => void): Release => listenToDesktop('onWindowHidden', listener);

/** Notifies once, even if the update was ready before this call. */
export function onDesktopWebUpdateReady(listener: () => void): Release {
  if (!getDesktopShell()?.onWebUpdateReady) return () => {};
  let done = false;
  const once = () => {
    if (done) return;
    done = true;
    listener();
  };
  const release = listenToDesktop('onWebUpdateReady', once);
  void askDesktop('isWebUpdatePending', []).then((pending) => {
    if (pending === true) once();
  });
  return () => {
    done = true;
    release();
  };
}

/** Throws when the shell does, because the user who pressed the button must see the error. */
export const restartDesktopForWebUpdate = (): void => getDesktopShell()?.restartForWebUpdate?.();

export const signalDesktopWebReady = (): void => notifyDesktop('signalWebReady');

/** Lets links to this host open the app. */
export const registerDesktopDeepLinkHost = (host: string): void => notifyDesktop('registerDeepLinkHost', host);
export const onDesktopDeepLink = (listener: (path: string) => void): Release => listenToDesktop('onDeepLink', listener);

export const requestDesktopAttention = (): void => notifyDesktop('requestAttention');
export const setDesktopBadge = (count: number): void => notifyDesktop('setBadge', count);
