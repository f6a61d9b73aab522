import { type Room, Track } from 'livekit-client';
import { useEffect, useEffectEvent } from 'react';
import type { HevcScreenShareControl } from '../../sharing/hevc-types.ts';
import { publishCapturedScreen } from '../../sharing/publish-captured-screen.ts';

const UNAVAILABLE = { available: false, encoder: null, backend: null, device: null, reason: null };

/**
 * Once `isGuarded` is set, this device sends its screen only by its own connection, which excludes members who may no
 * longer join. That of the desktop shell sends it to everybody in the room.
 */
export function useGuardedScreen(
  room: Room | undefined,
  hevc: HevcScreenShareControl,
  isGuarded: boolean,
): HevcScreenShareControl {
  const replace = useEffectEvent(async ({ localParticipant }: Room, picture: MediaStreamTrack) => {
    const sound = localParticipant.getTrackPublication(Track.Source.ScreenShareAudio)?.track?.mediaStreamTrack;
    // Copies, because the share stops its tracks when it ends.
    const [ownPicture, ownSound] = [picture.clone(), sound?.clone()];
    await hevc.stop();
    await publishCapturedScreen(localParticipant, ownPicture, ownSound);
  });
  const { previewTrack } = hevc;
  useEffect(() => {
    if (!isGuarded || !room || !previewTrack) return;
    replace(room, previewTrack).catch((error: unknown) => console.warn('voice: could not go on sharing', error));
  }, [isGuarded, room, previewTrack]);
  return isGuarded ? { ...hevc, capability: UNAVAILABLE } : hevc;
}
