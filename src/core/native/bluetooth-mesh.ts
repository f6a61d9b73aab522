// Messages between nearby phones without a network, over the phone shell's Bluetooth radio.
import type { Release } from '../contracts/release.ts';
import { isNativePluginAvailable, nativePlugin, onNativeEvent } from './native-plugin.ts';

const PLUGIN = 'BluetoothMesh';

interface MeshCalls {
  isAvailable(): Promise<{ readonly available: boolean }>;
  /** The name that other devices see. */
  setNickname(options: { readonly nickname: string }): Promise<void>;
  start(): Promise<{ readonly peerID: string }>;
  stop(): Promise<void>;
  getPeers(): Promise<unknown>;
  /** To everyone in range. */
  sendMessage(options: { readonly content: string }): Promise<void>;
  sendPrivateMessage(options: {
    readonly content: string;
    readonly peerID: string;
    readonly nickname: string;
    readonly messageID: string;
  }): Promise<void>;
}

/** The radio; tests use a simulated one. */
export interface MeshDevice {
  readonly calls: MeshCalls;
  /** Each "peers" event contains the whole list. */
  readonly listen: (eventName: 'message' | 'peers', listener: (data: unknown) => void) => Release;
}

export const meshDevice: MeshDevice = {
  calls: nativePlugin<MeshCalls>(PLUGIN),
  listen: (eventName, listener) => onNativeEvent(PLUGIN, eventName, listener),
};

export const hasMeshRadio = (): boolean => isNativePluginAvailable(PLUGIN);

/** Also false when the plugin is missing or fails. */
export const isMeshAvailable = (): Promise<boolean> =>
  meshDevice.calls.isAvailable().then(
    ({ available }) => available,
    () => false,
  );
