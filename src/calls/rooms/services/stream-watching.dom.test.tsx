import { ConnectionState, type RemoteParticipant, Room, RoomEvent, Track } from 'livekit-client';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { controlsOf } from '../../provider/call-controls.ts';
import { createHeldCall, HeldCallContext } from '../../provider/held-call.ts';
import { MediaRoomContext } from '../room-state.ts';
import { StreamWatchingProvider } from './stream-watching.tsx';

const ANA = 'a'.repeat(64);
const SCREEN = { source: Track.Source.ScreenShare, isDesired: true };
const SHARING = {
  identity: ANA,
  trackPublications: new Map([['screen', SCREEN]]),
  getTrackPublication: () => SCREEN,
} as unknown as RemoteParticipant;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

let room: Room;
const stopSharing = () => {
  room.remoteParticipants.clear();
  room.emit(RoomEvent.TrackUnpublished, SCREEN as never, SHARING);
};
const shareAgain = () => void room.remoteParticipants.set(ANA, SHARING);
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

test.each<[string, () => unknown, boolean]>([
  ['ends', stopSharing, false],
  ['changes its quality', async () => (stopSharing(), await pass(1_000), shareAgain()), true],
  [
    'disappears while this device reconnects',
    async () => {
      stopSharing();
      room.state = ConnectionState.Reconnecting;
      await pass(10_000);
      room.state = ConnectionState.Connected;
      await pass(1_000);
      shareAgain();
    },
    true,
  ],
])('whether a screen share stays watched if it %s', async (_, happen, isStillWatched) => {
  room = new Room();
  room.state = ConnectionState.Connected;
  shareAgain();
  const call = createHeldCall();
  const { actions, activity } = controlsOf(call);
  actions.watchStream(ANA);
  const root = createRoot(document.createElement('div'));
  const page = (
    <HeldCallContext value={call}>
      <MediaRoomContext value={room}>
        <StreamWatchingProvider>{null}</StreamWatchingProvider>
      </MediaRoomContext>
    </HeldCallContext>
  );
  await act(async () => root.render(page));
  await act(async () => {
    await happen();
    await pass(20_000);
  });
  expect(activity().watchedStreams.has(ANA)).toBe(isStillWatched);
  await act(async () => root.unmount());
});
