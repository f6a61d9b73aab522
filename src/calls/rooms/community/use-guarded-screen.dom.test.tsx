import { Room, Track } from 'livekit-client';
import { act } from 'react';
import { createRoot } from 'react-dom/client';
import { expect, test, vi } from 'vitest';
import type { HevcScreenShareControl } from '../../sharing/hevc-types.ts';
import { useGuardedScreen } from './use-guarded-screen.ts';

test('when a member is barred, the page itself sends the screen that the desktop shell was sending', async () => {
  const log: string[] = [];
  const trackOf = (name: string) => ({ clone: () => ({ name }) }) as unknown as MediaStreamTrack;
  const room = new Room();
  vi.spyOn(room.localParticipant, 'getTrackPublication').mockReturnValue({
    track: { mediaStreamTrack: trackOf('sound') },
  } as never);
  vi.spyOn(room.localParticipant, 'publishTrack').mockImplementation(async (track, options) => {
    log.push(`${(track as unknown as { name: string }).name} as ${options?.source}`);
    return undefined as never;
  });
  const hevc = {
    capability: { available: true },
    previewTrack: trackOf('picture'),
    stop: async () => void log.push('shell stops'),
  } as HevcScreenShareControl;
  let shown: HevcScreenShareControl | undefined;
  function Call({ isGuarded }: { readonly isGuarded: boolean }) {
    shown = useGuardedScreen(room, hevc, isGuarded);
    return null;
  }
  const root = createRoot(document.createElement('div'));
  await act(async () => root.render(<Call isGuarded={false} />));
  expect(log).toEqual([]);
  expect(shown?.capability?.available).toBe(true);
  await act(async () => root.render(<Call isGuarded />));
  expect(log).toEqual([
    'shell stops',
    `picture as ${Track.Source.ScreenShare}`,
    `sound as ${Track.Source.ScreenShareAudio}`,
  ]);
  expect(shown?.capability?.available).toBe(false);
  act(() => root.unmount());
});
