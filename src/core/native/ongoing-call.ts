// An ongoing call on Android: its notification and its audio route.
import { isAndroid } from '../config/platform.ts';
import type { Release } from '../contracts/release.ts';
import { isNativePluginAvailable, nativePlugin, onNativeEvent } from './native-plugin.ts';

const CALL_PLUGIN = 'SarvikCall';

export interface AudioRoute {
  readonly id: string;
  /** "bluetooth", "usb", "wired", "speaker", "earpiece" or another. */
  readonly type: string;
  readonly name: string;
}

export interface AudioRouteState {
  readonly supported: boolean;
  readonly routes: readonly AudioRoute[];
  /** The id of the active route. */
  readonly active: string | null;
}

interface CallEvents {
  /** The notification's hang-up button. */
  readonly hangup: unknown;
  readonly toggleMute: unknown;
  readonly routesChanged: AudioRouteState;
}

export const isNativeCallAvailable = (): boolean => isAndroid() && isNativePluginAvailable(CALL_PLUGIN);

/** Every method rejects if the plugin is missing. */
export const nativeCall = nativePlugin<{
  /** Posts or updates the notification. */
  start(options: { title: string; text: string; icon?: string | undefined }): Promise<void>;
  stop(): Promise<void>;
  setMic(options: { muted: boolean; published: boolean }): Promise<void>;
  listRoutes(): Promise<AudioRouteState>;
  selectRoute(options: { id: string }): Promise<{ readonly ok: boolean }>;
}>(CALL_PLUGIN);

export const onNativeCallEvent = <Name extends keyof CallEvents>(
  name: Name,
  listener: (data: CallEvents[Name]) => void,
): Release => onNativeEvent(CALL_PLUGIN, name, listener);
