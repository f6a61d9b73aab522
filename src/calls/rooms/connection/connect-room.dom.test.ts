import { type LocalTrackPublication, Room, RoomEvent, Track } from 'livekit-client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { connectRoom, type RoomAccess } from './connect-room.ts';
import { toggleWaitingDevice, waitingDevicesOf } from './waiting-devices.ts';

test('a reconnected room enables the devices as the user has toggled them in the meantime', async () => {
  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
  const room = new Room();
  const { localParticipant } = room;
  const connect = vi.spyOn(room, 'connect').mockRejectedValue(new Error('refused'));
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const setMicrophone = vi.spyOn(localParticipant, 'setMicrophoneEnabled').mockResolvedValue(undefined);
  const setCamera = vi.spyOn(localParticipant, 'setCameraEnabled').mockResolvedValue(undefined);
  const access = { url: 'wss://media.example', token: 'old' };
  connectRoom(room, { access, renewAccess: undefined, onRejoiningChange: () => {}, onEnd: () => {} });
  const microphone = { isMuted: false, source: Track.Source.Microphone } as LocalTrackPublication;
  room.emit(RoomEvent.LocalTrackPublished, microphone, localParticipant);
  room.emit(RoomEvent.Disconnected);
  expect([...waitingDevicesOf(room)!]).toEqual([Track.Source.Microphone]);
  toggleWaitingDevice(room, Track.Source.Microphone);
  toggleWaitingDevice(room, Track.Source.Camera);
  connect.mockResolvedValue(undefined);
  await vi.advanceTimersByTimeAsync(10_000);
  expect([setMicrophone.mock.calls, setCamera.mock.calls]).toEqual([[], [[true]]]);
  expect(waitingDevicesOf(room)).toBeUndefined();
});

test('a room connects once it is ready, unless the user has left', async () => {
  const access = { url: 'wss://media.example', token: 'new' };
  const connection = { access, renewAccess: undefined, onRejoiningChange: () => {}, onEnd: () => {} };
  const rooms = [new Room(), new Room()];
  const connects = rooms.map((room) => vi.spyOn(room, 'connect').mockResolvedValue(undefined));
  let resolve = () => {};
  const ready = new Promise<void>((done) => (resolve = done));
  const [, leave] = rooms.map((room) => connectRoom(room, { ...connection, whenReady: () => ready }));
  leave!();
  await Promise.resolve();
  expect(connects[0]).not.toHaveBeenCalled();
  resolve();
  await vi.waitFor(() => expect(connects[0]).toHaveBeenCalledOnce());
  expect(connects[1]).not.toHaveBeenCalled();
});

test('a user who leaves while a new token is requested is not reconnected', async () => {
  vi.useFakeTimers();
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
  });
  const room = new Room();
  const connect = vi.spyOn(room, 'connect').mockRejectedValue(new Error('refused'));
  const access = { url: 'wss://media.example', token: 'old' };
  let answer: (access: RoomAccess) => void = () => {};
  const renewAccess = vi.fn<() => Promise<RoomAccess>>(() => new Promise((resolve) => (answer = resolve)));
  const leave = connectRoom(room, { access, renewAccess, onRejoiningChange: () => {}, onEnd: () => {} });
  room.emit(RoomEvent.Disconnected);
  await vi.advanceTimersByTimeAsync(2_000);
  expect(renewAccess).toHaveBeenCalledOnce();

  connect.mockClear();
  leave();
  answer({ ...access, token: 'new' });
  await vi.advanceTimersByTimeAsync(2_000);
  expect(connect).not.toHaveBeenCalled();
});
