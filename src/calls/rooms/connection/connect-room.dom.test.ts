import { Room, RoomEvent } from 'livekit-client';
import { expect, onTestFinished, test, vi } from 'vitest';
import { connectRoom, type RoomAccess } from './connect-room.ts';

test('whoever leaves while a new token is asked for stays away', async () => {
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
