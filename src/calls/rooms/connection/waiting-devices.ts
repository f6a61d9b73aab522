// The devices to turn on again when a lost connection has been restored. The user can change this meanwhile.
import type { Room, Track } from 'livekit-client';
import { useSyncExternalStore } from 'react';
import { Listeners } from '#src/core/listeners.ts';

export type Device = Track.Source.Microphone | Track.Source.Camera;

/** Only contains rooms that are reconnecting. */
const waiting = new WeakMap<Room, ReadonlySet<Device>>();
const changes = new Listeners();

export const waitingDevicesOf = (room: Room): ReadonlySet<Device> | undefined => waiting.get(room);

export function setWaitingDevices(room: Room, devices?: Iterable<Device>): void {
  if (devices) waiting.set(room, new Set(devices));
  else waiting.delete(room);
  changes.notify();
}

export function toggleWaitingDevice(room: Room, device: Device): void {
  const others = [...(waiting.get(room) ?? [])];
  setWaitingDevices(room, others.includes(device) ? others.filter((each) => each !== device) : [...others, device]);
}

export const useWaitingDevices = (room: Room): ReadonlySet<Device> | undefined =>
  useSyncExternalStore(
    (onChange) => changes.subscribe(onChange),
    () => waiting.get(room),
  );
