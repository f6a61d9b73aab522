import { type Room, RoomEvent, Track, type TrackPublishOptions } from 'livekit-client';
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { isPushToTalkOn } from '../../controls/push-to-talk.ts';
import type { HevcScreenShareControl } from '../../sharing/hevc-types.ts';
import { publishCapturedScreen } from '../../sharing/publish-captured-screen.ts';
import { loadScreenShareQuality } from '../../sharing/stored-quality.ts';

/** Copies of the shared tracks, because a room stops its own tracks when it closes. */
interface Shared {
  readonly media: MediaStreamTrack;
  readonly options: TrackPublishOptions;
}

interface Sent {
  readonly microphone: boolean;
  readonly camera: boolean;
  readonly shared: readonly Shared[];
  /** The video track, if the desktop shell sends the video itself. */
  readonly picture: MediaStreamTrack | undefined;
}

/**
 * Continues sending the user's voice, camera and screen when another room replaces this one. Screen capture can't be
 * requested again without a user's press.
 */
export function useSentAlong(room: Room | undefined, hevc: HevcScreenShareControl): void {
  const waiting = useRef<Sent>(undefined);
  const note = useEffectEvent(({ localParticipant }: Room): Sent => {
    const shared = [Track.Source.ScreenShare, Track.Source.ScreenShareAudio].flatMap((source) => {
      const publication = localParticipant.getTrackPublication(source);
      const media = publication?.track?.mediaStreamTrack;
      if (!media || publication?.isMuted) return [];
      return [{ media: media.clone(), options: { ...optionsOf(publication), source } }];
    });
    return {
      microphone: localParticipant.isMicrophoneEnabled && !isPushToTalkOn(),
      camera: localParticipant.isCameraEnabled,
      shared,
      picture: hevc.active ? hevc.previewTrack?.clone() : undefined,
    };
  });
  const sendAgain = useEffectEvent(async ({ localParticipant }: Room, sent: Sent) => {
    const { camera, microphone, picture, shared } = sent;
    const goOn: Promise<unknown>[] = [];
    if (microphone) goOn.push(localParticipant.setMicrophoneEnabled(true));
    if (camera) goOn.push(localParticipant.setCameraEnabled(true));
    if (picture && !hevc.capability?.available) {
      goOn.push(publishCapturedScreen(localParticipant, picture, shared[0]?.media));
    } else if (picture) {
      const stream = new MediaStream([picture, ...shared.map(({ media }) => media)]);
      goOn.push(hevc.start(stream, loadScreenShareQuality()));
    } else {
      for (const { media, options } of shared) goOn.push(localParticipant.publishTrack(media, options));
    }
    for (const result of await Promise.allSettled(goOn)) {
      if (result.status === 'rejected') console.warn('voice: could not go on sending', result.reason);
    }
  });
  // A layout effect, so that it runs before the effects that leave the previous room.
  useLayoutEffect(() => {
    if (!room) return undefined;
    const sent = waiting.current;
    const stop =
      sent &&
      onceConnected(room, () => {
        waiting.current = undefined;
        void sendAgain(room, sent);
      });
    return () => {
      stop?.();
      waiting.current ??= note(room);
    };
  }, [room]);
  useEffect(
    () => () => {
      const sent = waiting.current;
      waiting.current = undefined;
      for (const media of [sent?.picture, ...(sent?.shared ?? []).map((each) => each.media)]) media?.stop();
    },
    [],
  );
}

function onceConnected(room: Room, action: () => void): Release {
  room.once(RoomEvent.Connected, action);
  return () => void room.off(RoomEvent.Connected, action);
}

const optionsOf = (publication: object): TrackPublishOptions =>
  'options' in publication ? ((publication.options ?? {}) as TrackPublishOptions) : {};
