import { useSyncExternalStore } from 'react';
import {
  screenShareVolume,
  setScreenShareVolume,
  setUserVolume,
  subscribeVolumeChanges,
  userVolume,
} from '#src/core/voice-preferences.ts';

type Volume = readonly [volume: number, setVolume: (volume: number) => void];

/** A person's volume on this device, from 0 to 2. */
export const useUserVolume = (pubkey: string): Volume => [
  useSyncExternalStore(subscribeVolumeChanges, () => userVolume(pubkey)),
  (volume) => setUserVolume(pubkey, volume),
];

export const useScreenShareVolume = (pubkey: string): Volume => [
  useSyncExternalStore(subscribeVolumeChanges, () => screenShareVolume(pubkey)),
  (volume) => setScreenShareVolume(pubkey, volume),
];
