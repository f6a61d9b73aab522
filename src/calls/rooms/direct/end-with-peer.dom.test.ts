import { ConnectionState, type RemoteParticipant, Room, RoomEvent } from 'livekit-client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { watchPeerLeaving } from './end-with-peer.ts';

const PEER = {} as RemoteParticipant;
let room: Room;
let release: () => void;
const onEnd = vi.fn<() => void>();

const setState = (state: ConnectionState) => {
  room.state = state;
  room.emit(RoomEvent.ConnectionStateChanged, state);
};
const come = () => {
  room.remoteParticipants.set('peer', PEER);
  room.emit(RoomEvent.ParticipantConnected, PEER);
};
const go = () => {
  room.remoteParticipants.clear();
  room.emit(RoomEvent.ParticipantDisconnected, PEER);
};

beforeEach(() => {
  vi.useFakeTimers();
  onEnd.mockReset();
  room = new Room();
  release = watchPeerLeaving(room, onEnd);
  setState(ConnectionState.Connected);
});
afterEach(() => {
  release();
  vi.useRealTimers();
});

test.each<[string, () => void, boolean]>([
  ['ends the call after a minute if the peer has never joined', () => {}, true],
  ['keeps the call while the peer is present', come, false],
  ['ends the call a minute after the peer has left', () => (come(), go()), true],
  [
    'keeps the call if the peer returns within a minute',
    () => (come(), go(), vi.advanceTimersByTime(59_000), come()),
    false,
  ],
  ['keeps the call while this device is disconnected', () => setState(ConnectionState.Disconnected), false],
])('watchPeerLeaving %s', (_, arrange, isEnded) => {
  arrange();
  vi.advanceTimersByTime(61_000);
  expect(onEnd).toHaveBeenCalledTimes(isEnded ? 1 : 0);
});

test('a hang-up message from the peer ends the call immediately, one from the server does not', () => {
  come();
  const say = (sender?: RemoteParticipant) =>
    room.emit(RoomEvent.DataReceived, new Uint8Array(), sender, undefined, 'sarvik.dm-call.hangup');
  say();
  expect(onEnd).not.toHaveBeenCalled();
  say(PEER);
  expect(onEnd).toHaveBeenCalledOnce();
});
