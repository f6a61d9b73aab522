// Links that open the phone app, and the splash screen that the shell shows until the page is ready.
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

/** The link that started the app. Rejects when the shell does. */
export const getLaunchUrl = async (): Promise<string | undefined> => (await app.getLaunchUrl())?.url;
export const onAppUrlOpen = (listener: (url: string) => void): Release =>
  onNativeEvent<{ url: string }>('App', 'appUrlOpen', ({ url }) => listener(url));
/** The version of the installed app, which includes the page. Rejects when the shell does. */
export const getInstalledAppVersion = async (): Promise<string> => (await app.getInfo()).version;

/** Android shows its splash screen until then. */
export const signalAndroidReady = (): void => sendWhenPainted(() => webReady.signalReady());
export const signalDeepLinkNavigated = (): void => sendWhenPainted(() => webReady.signalDeepLinkNavigated());

/** Two frames later the page has been painted. */
function sendWhenPainted(signal: () => Promise<void>): void {
  if (!isAndroid()) return;
  const send = () => void signal().catch(() => {}); // The shell has a time-out after which it continues.
  requestAnimationFrame(() => requestAnimationFrame(send));
}
