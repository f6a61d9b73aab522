import { ConnectionState, type RemoteParticipant, Room, RoomEvent, Track } from 'livekit-client';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { CallIdentityContext } from '../../context.ts';
import { controlsOf } from '../../provider/call-controls.ts';
import { createHeldCall, HeldCallContext } from '../../provider/held-call.ts';
import type { CallIdentityResolver } from '../../types.ts';
import { MediaRoomContext } from '../room-state.ts';
import { StreamWatchingProvider } from './stream-watching.tsx';

const ANA = 'a'.repeat(64);
const trackOf = (source: Track.Source) => ({
  source,
  kind: Track.Kind.Audio,
  isDesired: false,
  setSubscribed(isDesired: boolean) {
    this.isDesired = isDesired;
  },
});
const SCREEN = trackOf(Track.Source.ScreenShare);
const SHARING = {
  identity: ANA,
  trackPublications: new Map([['screen', SCREEN]]),
  getTrackPublication: () => SCREEN,
} as unknown as RemoteParticipant;

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

let room: Room;
/** Renders the provider within the room. */
async function enter(resolve: CallIdentityResolver = (pubkey) => ({ pubkey, verified: true, role: 'member' })) {
  const call = createHeldCall();
  const root = createRoot(document.createElement('div'));
  onTestFinished(() => act(async () => root.unmount()));
  const page = (
    <HeldCallContext value={call}>
      <CallIdentityContext value={resolve}>
        <MediaRoomContext value={room}>
          <StreamWatchingProvider>{null}</StreamWatchingProvider>
        </MediaRoomContext>
      </CallIdentityContext>
    </HeldCallContext>
  );
  await act(async () => root.render(page));
  return controlsOf(call);
}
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
  const { actions, activity } = await enter();
  await act(async () => actions.watchStream(ANA));
  await act(async () => {
    await happen();
    await pass(20_000);
  });
  expect(activity().watchedStreams.has(ANA)).toBe(isStillWatched);
});

test.each([
  ['one track of each source, and screens only if they are watched', true, ['microphone', 'camera', 'unknown']],
  ['nothing from a connection that nobody claims', false, []],
])('receives %s', async (_, verified, received) => {
  const { Camera, Microphone, ScreenShare, Unknown } = Track.Source;
  const tracks = [Microphone, Camera, ScreenShare, Unknown, Microphone, Camera, Unknown].map(trackOf);
  const getTrackPublication = (source: Track.Source) => tracks.find((track) => track.source === source);
  const trackPublications = new Map(tracks.entries());
  room = new Room();
  await enter(() => ({ pubkey: ANA, verified, role: 'member' }));
  room.remoteParticipants.set(ANA, { identity: ANA, trackPublications, getTrackPublication } as never);
  room.emit(RoomEvent.TrackPublished, tracks[0] as never, {} as never);
  expect(tracks.flatMap(({ isDesired, source }) => (isDesired ? source : []))).toEqual(received);
});
