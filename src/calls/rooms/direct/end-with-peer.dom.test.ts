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
  ['nobody has come at all', () => {}, true],
  ['the other one is there', come, false],
  ['the other one has gone', () => (come(), go()), true],
  ['the other one has come back', () => (come(), go(), vi.advanceTimersByTime(59_000), come()), false],
  ['this device looks for the way back', () => setState(ConnectionState.Disconnected), false],
])('after a minute, when %s', (_, arrange, isEnded) => {
  arrange();
  vi.advanceTimersByTime(61_000);
  expect(onEnd).toHaveBeenCalledTimes(isEnded ? 1 : 0);
});

test('a word from the other one ends it at once, and the same from the server does not', () => {
  come();
  const say = (sender?: RemoteParticipant) =>
    room.emit(RoomEvent.DataReceived, new Uint8Array(), sender, undefined, 'sarvik.dm-call.hangup');
  say();
  expect(onEnd).not.toHaveBeenCalled();
  say(PEER);
  expect(onEnd).toHaveBeenCalledOnce();
});
