// Each person's volume, from this device's settings and the channel's permissions.
import { type Room, RoomEvent } from 'livekit-client';
import { useEffect, useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { screenShareVolume, subscribeVolumeChanges, userVolume } from '#src/core/voice-preferences.ts';
import { useCallIdentityResolver } from '../../context.ts';
import {
  isPrioritySpeaker,
  setPrioritySpeaking,
  subscribeVoicePermissions,
  voiceVolumeFactor,
} from '../../signals/permission-resolver.ts';
import type { CallIdentity, CallIdentityResolver } from '../../types.ts';
import { onRoomEvents } from '../room-events.ts';
import { useMediaRoom } from '../room-state.ts';

/** From 0 to 2. It is 0 for people who may not speak or are muted on this device. */
export const useVoiceVolume = (person: CallIdentity): number =>
  useSyncExternalStore(subscribeVolumes, () => factorOf(person) * userVolume(person.pubkey));

/** The same for the sound of the person's shared screen. */
export const useScreenVolume = (person: CallIdentity): number =>
  useSyncExternalStore(subscribeVolumes, () => factorOf(person) * screenShareVolume(person.pubkey));

/** Takes the highest volume, so that nobody can silence a connection by claiming it, too. */
const factorOf = ({ claimants, pubkey }: CallIdentity): number =>
  Math.max(...(claimants ?? [pubkey]).map(voiceVolumeFactor));

function subscribeVolumes(onChange: () => void): Release {
  const releases = [subscribeVolumeChanges(onChange), subscribeVoicePermissions(onChange)];
  return () => {
    for (const release of releases) release();
  };
}

/** Lowers the volume of everyone else while a priority speaker talks. */
export function PrioritySpeakers(): null {
  const room = useMediaRoom();
  const resolve = useCallIdentityResolver();
  useEffect(() => duckBehindPriority(room, resolve), [room, resolve]);
  return null;
}

function duckBehindPriority(room: Room, resolve: CallIdentityResolver): Release {
  const update = () =>
    setPrioritySpeaking(
      room.activeSpeakers.some(({ identity, isLocal }) => !isLocal && isPrioritySpeaker(resolve(identity).pubkey)),
    );
  update();
  const releases = [onRoomEvents(room, [RoomEvent.ActiveSpeakersChanged], update), subscribeVoicePermissions(update)];
  return () => {
    for (const release of releases) release();
    setPrioritySpeaking(false);
  };
}
