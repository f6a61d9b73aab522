// The Android app installs its own updates. The system asks the user to confirm.
import { isAndroid, isNativePlatform } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { isNativePluginAvailable, nativePlugin, onNativeEvent } from './native-plugin.ts';

const UPDATE_PLUGIN = 'OstrelUpdate';

export interface AppUpdateFile {
  readonly url: string;
  /** The shell refuses any other file. */
  readonly sha256: string;
  readonly filename: string;
  readonly sizeBytes: number;
}

/** Either the user must first allow the app to install packages, or the system's installer is open. */
export type InstallStep = 'permission' | 'installer';

interface InstallAnswer {
  readonly status: string;
}

const plugin = nativePlugin<{
  downloadAndInstall(file: AppUpdateFile): Promise<InstallAnswer>;
  installCached(options: { sha256: string }): Promise<InstallAnswer>;
}>(UPDATE_PLUGIN);

export const isAndroidUpdateAvailable = (): boolean =>
  isNativePlatform() && isAndroid() && isNativePluginAvailable(UPDATE_PLUGIN);

/** Both reject with a message for the user. */
export const installUpdate = async (file: AppUpdateFile): Promise<InstallStep> =>
  stepOf(await plugin.downloadAndInstall(file));
export const installLoadedUpdate = async (sha256: string): Promise<InstallStep> =>
  stepOf(await plugin.installCached({ sha256 }));

const stepOf = ({ status }: InstallAnswer): InstallStep =>
  status === 'permissionRequired' ? 'permission' : 'installer';

export const onUpdateProgress = (listener: (receivedBytes: number, totalBytes: number) => void): Release =>
  onNativeEvent<{ receivedBytes: number; totalBytes: number }>(
    UPDATE_PLUGIN,
    'downloadProgress',
    ({ receivedBytes, totalBytes }) => listener(receivedBytes, totalBytes),
  );
