// Settings of the desktop shell. Null when this shell lacks the setting.
import { askDesktop } from './desktop-shell.ts';
import type { DesktopLaunchSettings, VideoEncoderMode, WebUpdateChannel } from './types.ts';

const warn = (text: string) => (error: unknown) => console.warn(text, error);

export const getDesktopLowMemoryMode = () => askDesktop('getLowMemoryMode', []);
export const setDesktopLowMemoryMode = (enabled: boolean) => askDesktop('setLowMemoryMode', [enabled]);

/** In bytes. */
export const getDesktopWebCacheSize = () => askDesktop('getWebCacheSize', []);
export async function clearDesktopWebCache(): Promise<void> {
  await askDesktop('clearWebCache', []);
}

export const getDesktopWebUpdateChannel = () => askDesktop('getWebUpdateChannel', []);
export const setDesktopWebUpdateChannel = (channel: WebUpdateChannel) => askDesktop('setWebUpdateChannel', [channel]);

export const getDesktopVideoEncoderMode = () =>
  askDesktop('getVideoEncoderMode', [], warn('failed to read the desktop video encoder mode'));
export const setDesktopVideoEncoderMode = (mode: VideoEncoderMode) =>
  askDesktop('setVideoEncoderMode', [mode], warn('failed to set the desktop video encoder mode'));

export const getDesktopLaunchSettings = () =>
  askDesktop('getLaunchSettings', [], warn('failed to read the desktop launch settings'));
export const setDesktopLaunchSettings = (settings: DesktopLaunchSettings) =>
  askDesktop('setLaunchSettings', [settings], warn('failed to set the desktop launch settings'));

export async function relaunchDesktop(): Promise<void> {
  await askDesktop('relaunch', []);
}
