// Links that open the phone app, and the shell's own picture in front of the page while one is on its way.
import { isAndroid } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { nativePlugin, onNativeEvent } from './native-plugin.ts';

const app = nativePlugin<{
  getLaunchUrl(): Promise<{ url?: string } | undefined>;
  getInfo(): Promise<{ version: string }>;
}>('App');
const webReady = nativePlugin<{
  signalReady(): Promise<void>;
  signalDeepLinkNavigated(): Promise<void>;
}>('WebReady');

/** The link that started the program. Fails when the shell does. */
export const getLaunchUrl = async (): Promise<string | undefined> => (await app.getLaunchUrl())?.url;
export const onAppUrlOpen = (listener: (url: string) => void): Release =>
  onNativeEvent<{ url: string }>('App', 'appUrlOpen', ({ url }) => listener(url));
/** Of the installed app, which brings the page along. Fails when the shell does. */
export const getInstalledAppVersion = async (): Promise<string> => (await app.getInfo()).version;

/** Android shows a picture of its own until then. */
export const signalAndroidReady = (): void => tell(() => webReady.signalReady());
export const signalDeepLinkNavigated = (): void => tell(() => webReady.signalDeepLinkNavigated());

/** The page has been drawn by then. */
function tell(signal: () => Promise<void>): void {
  if (!isAndroid()) return;
  const send = () => void signal().catch(() => {}); // The shell has a time of its own after which it goes on.
  requestAnimationFrame(() => requestAnimationFrame(send));
}
