import { type Room, RoomEvent, Track, type TrackPublishOptions } from 'livekit-client';
import { useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { isPushToTalkOn } from '../../controls/push-to-talk.ts';
import type { HevcScreenShareControl } from '../../sharing/hevc-types.ts';
import { loadScreenShareQuality } from '../../sharing/stored-quality.ts';

/** A room stops its own tracks when it closes, so these are copies of them. */
interface Shared {
  readonly media: MediaStreamTrack;
  readonly options: TrackPublishOptions;
}

interface Sent {
  readonly microphone: boolean;
  readonly camera: boolean;
  readonly shared: readonly Shared[];
  /** The desktop shell sends the picture itself. */
  readonly picture: MediaStreamTrack | undefined;
}

/**
 * Whoever speaks or shows something goes on with it when another room takes the place of this one. Screens can't be asked
 * for again without a press.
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
    if (picture) {
      const stream = new MediaStream([picture, ...shared.map(({ media }) => media)]);
      goOn.push(hevc.start(stream, loadScreenShareQuality()));
    } else {
      for (const { media, options } of shared) goOn.push(localParticipant.publishTrack(media, options));
    }
    for (const result of await Promise.allSettled(goOn)) {
      if (result.status === 'rejected') console.warn('voice: could not go on sending', result.reason);
    }
  });
  // Before the effects below, in which the former room is left.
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
