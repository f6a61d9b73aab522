// Where the app runs: in the phone shell, as an installed web app, or in a browser. Evaluated at each call.
import { TERMS_ACCEPTED_KEY } from '../names/storage-keys.ts';

/** The phone shell adds this to the page before the app starts. */
interface PhoneShell {
  isNativePlatform?(): boolean;
  getPlatform?(): string;
}

const phoneShell = (): PhoneShell | undefined => (globalThis as { Capacitor?: PhoneShell }).Capacitor;

export const isNativePlatform = (): boolean => phoneShell()?.isNativePlatform?.() === true;
export const isAndroid = (): boolean => phoneShell()?.getPlatform?.() === 'android';
/** Inside the phone shell on iOS. For any Apple touch device, also in a browser, use `isIosDevice`. */
export const isIos = (): boolean => phoneShell()?.getPlatform?.() === 'ios';

/**
 * An iPhone or iPad, in the shell or in a browser. iPads report themselves as Macintosh, but no Mac has a touch screen.
 */
export function isIosDevice(): boolean {
  if (typeof navigator === 'undefined') return false;
  const { userAgent, maxTouchPoints } = navigator;
  return /iPad|iPhone|iPod/.test(userAgent) || (userAgent.includes('Macintosh') && maxTouchPoints > 1);
}

/** Runs as an installed web app. */
export function isStandalone(): boolean {
  if (typeof window === 'undefined') return false;
  return (
    window.matchMedia('(display-mode: standalone), (display-mode: fullscreen)').matches ||
    (navigator as { standalone?: boolean }).standalone === true
  );
}

/** The iOS app asks the user to accept the terms once, before anything else. */
export function needsTermsAcceptance(): boolean {
  if (!isIos()) return false;
  try {
    return localStorage.getItem(TERMS_ACCEPTED_KEY) !== '1';
  } catch {
    return true;
  }
}
