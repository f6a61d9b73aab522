import {
  ConnectionState,
  DisconnectReason,
  EngineEvent,
  type Room,
  RoomEvent,
  Track,
  type TrackPublication,
} from 'livekit-client';
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { isPushToTalkReady } from '../../controls/push-to-talk.ts';
import { isRejoinableDisconnect, keepRejoining } from './rejoin.ts';
import { type Device, setWaitingDevices, waitingDevicesOf } from './waiting-devices.ts';

/** The credentials for a media room. */
export interface RoomAccess {
  readonly url: string;
  readonly token: string;
}

export interface RoomConnection {
  readonly access: RoomAccess;
  /** The room connects with the first credentials when this has resolved. */
  readonly whenReady?: (() => Promise<unknown>) | undefined;
  /** Requests new credentials, because a long call outlives the first ones and its server may be gone. */
  readonly renewAccess: (() => Promise<RoomAccess | undefined>) | undefined;
  readonly onRejoiningChange: (isRejoining: boolean) => void;
  /** Called when the connection has ended permanently. */
  readonly onEnd: (reason?: DisconnectReason) => void;
}

/** `StreamWatchingProvider` subscribes to the tracks. */
const OPTIONS = { autoSubscribe: false };

/** Keeps a room connected until released. */
export function connectRoom(
  room: Room,
  { onEnd, onRejoiningChange, renewAccess, whenReady, ...first }: RoomConnection,
): Release {
  const released = new AbortController();
  const switchedOn = watchSwitchedOn(room);
  let { access } = first;
  let isRejoining = false;

  const rejoin = async (reason?: DisconnectReason) => {
    isRejoining = true;
    onRejoiningChange(true);
    setWaitingDevices(room, switchedOn.devices());
    const isBack = await keepRejoining(async (attempt) => {
      // If no broker can be reached, the previous credentials are tried again.
      if (attempt > 0) access = (await renewAccess?.().catch(() => undefined)) ?? access;
      // Otherwise the account would join a room that nothing would leave again.
      if (released.signal.aborted) return;
      await room.connect(access.url, access.token, OPTIONS);
    }, released.signal);
    const devices = waitingDevicesOf(room) ?? [];
    setWaitingDevices(room);
    if (released.signal.aborted) return;
    isRejoining = false;
    onRejoiningChange(false);
    if (isBack) await switchOnAgain(room, devices);
    else onEnd(reason);
  };
  const onDisconnected = (reason?: DisconnectReason) => {
    if (isRejoining) return;
    // The client reports an expired token with this reason.
    const isOldToken = reason === DisconnectReason.USER_REJECTED && renewAccess !== undefined;
    if (isOldToken || isRejoinableDisconnect(reason)) void rejoin(reason);
    else onEnd(reason);
  };
  // The server renews the token from time to time.
  const keepToken = () =>
    room.engine.on(EngineEvent.TokenRefreshed, (token) => {
      access = { ...access, token };
    });

  room.on(RoomEvent.Disconnected, onDisconnected).on(RoomEvent.SignalConnected, keepToken);
  const connect = async () => {
    await whenReady?.();
    if (!released.signal.aborted) await room.connect(access.url, access.token, OPTIONS);
  };
  connect().catch(() => {}); // The room reports this as a disconnect.
  const leaveWithPage = () => void room.disconnect();
  // In the phone shell, `pagehide` doesn't end the call.
  if (!isNativePlatform()) addEventListener('pagehide', leaveWithPage);
  return () => {
    removeEventListener('pagehide', leaveWithPage);
    released.abort();
    room.off(RoomEvent.Disconnected, onDisconnected).off(RoomEvent.SignalConnected, keepToken);
    switchedOn.release();
    if (isRejoining) onRejoiningChange(false);
    void room.disconnect();
  };
}

const DEVICES: readonly Device[] = [Track.Source.Microphone, Track.Source.Camera];

/** Push to talk controls the microphone, and its key may have been released meanwhile. */
const followsKey = (source: Device): boolean => source === Track.Source.Microphone && isPushToTalkReady();

/** Tracks which devices the user has turned on, because a lost connection turns everything off. */
function watchSwitchedOn(room: Room) {
  const on = new Set<Track.Source>();
  const note = ({ isMuted, source }: TrackPublication, participant: unknown) => {
    if (participant !== room.localParticipant) return;
    if (isMuted) on.delete(source);
    else on.add(source);
  };
  const noteEnd = ({ source }: TrackPublication) =>
    void Promise.resolve().then(() => {
      if (room.state === ConnectionState.Connected) on.delete(source);
    });
  room
    .on(RoomEvent.LocalTrackPublished, note)
    .on(RoomEvent.LocalTrackUnpublished, noteEnd)
    .on(RoomEvent.TrackMuted, note)
    .on(RoomEvent.TrackUnmuted, note);
  return {
    devices: () => DEVICES.filter((source) => on.has(source) && !followsKey(source)),
    release() {
      room
        .off(RoomEvent.LocalTrackPublished, note)
        .off(RoomEvent.LocalTrackUnpublished, noteEnd)
        .off(RoomEvent.TrackMuted, note)
        .off(RoomEvent.TrackUnmuted, note);
    },
  };
}

async function switchOnAgain({ localParticipant }: Room, devices: Iterable<Device>): Promise<void> {
  for (const source of devices) {
    try {
      if (source === Track.Source.Camera) await localParticipant.setCameraEnabled(true);
      else await localParticipant.setMicrophoneEnabled(true);
    } catch (error) {
      console.warn(`voice: rejoined but could not republish the ${source}`, error);
    }
  }
}
