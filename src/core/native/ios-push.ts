// Push on iOS: the configuration for the shell's notification extension, and the page that a tapped notification opens.
import { isIos } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { isInAppPath } from './in-app-path.ts';
import { isNativePluginAvailable, nativePlugin, onNativeEvent } from './native-plugin.ts';

const IOS_PUSH_PLUGIN = 'SarvikPush';

export interface ApnsDevice {
  readonly granted: boolean;
  readonly token?: string;
  readonly bundleId?: string;
  /** "production" if absent. */
  readonly environment?: string;
  readonly error?: string;
}

const push = nativePlugin<{
  register(): Promise<ApnsDevice>;
  permission(): Promise<{ status: NotificationPermission }>;
  clearBadge(): Promise<void>;
  unregister(): Promise<void>;
  writeConfig(options: { config: string }): Promise<void>;
  clearConfig(): Promise<void>;
  recordStatus(options: { line: string }): Promise<void>;
  setActiveRoute(options: { path: string }): Promise<void>;
  takePendingOpen(): Promise<{ path?: unknown }>;
}>(IOS_PUSH_PLUGIN);

export const isIosPushAvailable = (): boolean => isIos() && isNativePluginAvailable(IOS_PUSH_PLUGIN);

/** Rejects when the shell does, because without the configuration notifications have no text. */
export async function writeIosPushConfig(config: unknown): Promise<void> {
  if (isIosPushAvailable()) await push.writeConfig({ config: JSON.stringify(config) });
}

/** Asks the user for permission if that wasn't decided yet. */
export const registerApnsDevice = (): Promise<ApnsDevice> => push.register();
export const readIosPushPermission = async (): Promise<NotificationPermission> => (await push.permission()).status;
export const unregisterApnsDevice = (): Promise<void> => callShell(() => push.unregister());
export const clearIosBadge = (): Promise<void> => callShell(() => push.clearBadge());
export const clearIosPushConfig = (): Promise<void> => callShell(() => push.clearConfig());
export const logIosPushStatus = (line: string): Promise<void> => callShell(() => push.recordStatus({ line }));
/** The visible page, for which no notifications are shown. */
export const setIosActiveRoute = (path: string): Promise<void> => callShell(() => push.setActiveRoute({ path }));

/** The page requested by a notification that was tapped before the app ran. Rejects when the shell does. */
export async function takePendingIosOpen(): Promise<string | null> {
  if (!isIosPushAvailable()) return null;
  const { path } = await push.takePendingOpen();
  return isInAppPath(path) ? path : null;
}

/** The same for notifications tapped while the app runs. */
export const onIosPushOpened = (open: (path: string) => void): Release =>
  isIos()
    ? onNativeEvent<{ path?: unknown }>(IOS_PUSH_PLUGIN, 'pushOpened', ({ path }) => isInAppPath(path) && open(path))
    : () => {};

async function callShell(action: () => Promise<void>): Promise<void> {
  // On failure the shell keeps its previous state, and the next call updates it.
  if (isIosPushAvailable()) await action().catch(() => {});
}
