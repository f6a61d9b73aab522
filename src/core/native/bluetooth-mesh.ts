// Messages from phone to phone without a network. The shell's radio does the work; no other device has one.
import type { Release } from '../contracts/release.ts';
import { isNativePluginAvailable, nativePlugin, onNativeEvent } from './native-plugin.ts';

const PLUGIN = 'BluetoothMesh';

interface MeshCalls {
  isAvailable(): Promise<{ readonly available: boolean }>;
  /** What this device is called by the others. */
  setNickname(options: { readonly nickname: string }): Promise<void>;
  start(): Promise<{ readonly peerID: string }>;
  stop(): Promise<void>;
  getPeers(): Promise<unknown>;
  /** To everybody in range. */
  sendMessage(options: { readonly content: string }): Promise<void>;
  sendPrivateMessage(options: {
    readonly content: string;
    readonly peerID: string;
    readonly nickname: string;
    readonly messageID: string;
  }): Promise<void>;
}

/** A radio; tests have their own. */
export interface MeshDevice {
  readonly calls: MeshCalls;
  /** "peers" brings the whole list each time. */
  readonly listen: (eventName: 'message' | 'peers', listener: (data: unknown) => void) => Release;
}

export const meshDevice: MeshDevice = {
  calls: nativePlugin<MeshCalls>(PLUGIN),
  listen: (eventName, listener) => onNativeEvent(PLUGIN, eventName, listener),
};

export const hasMeshRadio = (): boolean => isNativePluginAvailable(PLUGIN);

/** False also for a radio that doesn't answer in words. */
export const isMeshAvailable = (): Promise<boolean> =>
  meshDevice.calls.isAvailable().then(
    ({ available }) => available,
    () => false,
  );
