// What the operating system lets the desktop shell record.
import { askDesktop, getDesktopShell } from './desktop-shell.ts';

/** "granted", "denied", "restricted" or another word of the system; "granted" where nobody has to ask. */
export async function getDesktopMicAccess(): Promise<string> {
  if (!getDesktopShell()?.getMicAccessStatus) return 'granted';
  return (await askDesktop('getMicAccessStatus', [])) ?? 'unknown';
}
export const openDesktopMicSettings = async (): Promise<boolean> =>
  (await askDesktop('openMicPrivacySettings', [])) ?? false;

export const getDesktopScreenCaptureAccess = async (): Promise<string> =>
  (await askDesktop('getScreenCaptureAccessStatus', [])) ?? 'unknown';
export const openDesktopScreenCaptureSettings = async (): Promise<boolean> =>
  (await askDesktop('openScreenCapturePrivacySettings', [])) ?? false;
