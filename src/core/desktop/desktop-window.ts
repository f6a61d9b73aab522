// The desktop shell's window: its visibility, updates of the program, links that open it, badge and attention.
import type { Release } from '../contracts/release.ts';
import { askDesktop, getDesktopShell, listenToDesktop, tellDesktop } from './desktop-shell.ts';

/** The computer woke up. */
export const onDesktopResume = (listener: () => void): Release => listenToDesktop('onResume', listener);
export const onDesktopWindowVisibility = (listener: (visible: boolean) => void): Release =>
  listenToDesktop('onWindowVisibility', listener);
export const onDesktopWindowHidden = (listener: () => void): Release => listenToDesktop('onWindowHidden', listener);

/** Calls back once, also when the update was ready before anyone listened. */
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

/** Fails when the shell does: the person who pressed the button must hear of it. */
export const restartDesktopForWebUpdate = (): void => getDesktopShell()?.restartForWebUpdate?.();

export const signalDesktopWebReady = (): void => tellDesktop('signalWebReady');

/** Links to this host open the program. */
export const registerDesktopDeepLinkHost = (host: string): void => tellDesktop('registerDeepLinkHost', host);
export const onDesktopDeepLink = (listener: (path: string) => void): Release => listenToDesktop('onDeepLink', listener);

export const requestDesktopAttention = (): void => tellDesktop('requestAttention');
export const setDesktopBadge = (count: number): void => tellDesktop('setBadge', count);
