// Push on iOS: what the shell's notification extension needs to know, and which page a tapped notification opens.
import { isIos } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { isInAppPath } from './in-app-path.ts';
import { isNativePluginAvailable, nativePlugin, onNativeEvent } from './native-plugin.ts';

const IOS_PUSH_PLUGIN = 'SarvikPush';

export interface ApnsDevice {
  readonly granted: boolean;
  readonly token?: string;
  readonly bundleId?: string;
  /** "production" unless it says otherwise. */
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

/** Fails when the shell does: without the config no notification can be worded. */
export async function writeIosPushConfig(config: unknown): Promise<void> {
  if (isIosPushAvailable()) await push.writeConfig({ config: JSON.stringify(config) });
}

/** Asks the person for the permission when that is still open. */
export const registerApnsDevice = (): Promise<ApnsDevice> => push.register();
export const readIosPushPermission = async (): Promise<NotificationPermission> => (await push.permission()).status;
export const unregisterApnsDevice = (): Promise<void> => tell(() => push.unregister());
export const clearIosBadge = (): Promise<void> => tell(() => push.clearBadge());
export const clearIosPushConfig = (): Promise<void> => tell(() => push.clearConfig());
export const logIosPushStatus = (line: string): Promise<void> => tell(() => push.recordStatus({ line }));
/** The page on screen, for which no notification is shown. */
export const setIosActiveRoute = (path: string): Promise<void> => tell(() => push.setActiveRoute({ path }));

/** The page that a tapped notification asked for before the program ran. Fails when the shell does. */
export async function takePendingIosOpen(): Promise<string | null> {
  if (!isIosPushAvailable()) return null;
  const { path } = await push.takePendingOpen();
  return isInAppPath(path) ? path : null;
}

/** The same for notifications that are tapped while it runs. */
export const onIosPushOpened = (open: (path: string) => void): Release =>
  isIos()
    ? onNativeEvent<{ path?: unknown }>(IOS_PUSH_PLUGIN, 'pushOpened', ({ path }) => isInAppPath(path) && open(path))
    : () => {};

async function tell(action: () => Promise<void>): Promise<void> {
  // The shell keeps what it had; the next call brings it up to date.
  if (isIosPushAvailable()) await action().catch(() => {});
}
