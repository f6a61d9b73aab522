// Microphone and screen-capture permissions of the desktop shell.
import { askDesktop, getDesktopShell } from './desktop-shell.ts';

/**
 * "granted", "denied", "restricted" or another status of the operating system; "granted" where no permission is needed.
 */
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
