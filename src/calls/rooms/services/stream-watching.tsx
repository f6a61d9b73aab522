import { ConnectionState, type Room, RoomEvent, Track } from 'livekit-client';
import { useEffect, useEffectEvent, useMemo, type ReactNode } from 'react';
import { sleep } from '#src/core/clock.ts';
import { StreamWatchingContext, useCall, useCallIdentityResolver, useVoiceActivity } from '../../context.ts';
import { streamOwnerOf } from '../../stage/people.ts';
import type { CallIdentityResolver } from '../../types.ts';
import { onRoomEvents } from '../room-events.ts';
import { useMediaRoom } from '../room-state.ts';

const CHANGES = [
  RoomEvent.SignalConnected,
  RoomEvent.Connected,
  RoomEvent.Reconnected,
  RoomEvent.TrackPublished,
  RoomEvent.TrackUnpublished,
] as const;

/** A change of quality can replace the stream, with a short gap between the old and the new one. */
const GONE_AFTER_MS = 3_000;

/** Chooses the tracks that this device receives. Shared screens are only received while the user watches them. */
export function StreamWatchingProvider({ children }: { readonly children: ReactNode }) {
  const room = useMediaRoom();
  const resolve = useCallIdentityResolver();
  const { stopWatchingStream, watchStream } = useCall();
  const { watchedStreams } = useVoiceActivity();

  useEffect(() => {
    const choose = () => receiveWanted(room, watchedStreams, resolve);
    choose();
    return onRoomEvents(room, CHANGES, choose);
  }, [room, watchedStreams, resolve]);

  const forget = useEffectEvent((identity: string) => {
    const owner = streamOwnerOf(identity, resolve);
    if (!isSharing(room, owner, resolve)) stopWatchingStream(owner);
  });
  useEffect(() => {
    const left = new AbortController();
    const onEnd = ({ source }: { source: Track.Source }, { identity }: { identity: string }) => {
      if (source !== Track.Source.ScreenShare) return;
      void connectedFor(room, GONE_AFTER_MS, left.signal).then(() => left.signal.aborted || forget(identity));
    };
    room.on(RoomEvent.TrackUnpublished, onEnd);
    return () => {
      left.abort();
      room.off(RoomEvent.TrackUnpublished, onEnd);
    };
  }, [room]);

  const watching = useMemo(
    () => ({ watching: watchedStreams, watch: watchStream, stopWatching: stopWatchingStream }),
    [watchedStreams, watchStream, stopWatchingStream],
  );
  return <StreamWatchingContext value={watching}>{children}</StreamWatchingContext>;
}

/** Time without a connection doesn't count, because then nobody's streams are visible. */
async function connectedFor(room: Room, ms: number, signal: AbortSignal): Promise<void> {
  const isThere = () => room.state === ConnectionState.Connected;
  let wasThere: boolean;
  do {
    wasThere = isThere();
    await sleep(ms, signal);
  } while (!signal.aborted && !(wasThere && isThere()));
}

const isSharing = (room: Room, owner: string, resolve: CallIdentityResolver): boolean =>
  [...room.remoteParticipants.values()].some(
    (participant) =>
      participant.getTrackPublication(Track.Source.ScreenShare) !== undefined &&
      streamOwnerOf(participant.identity, resolve) === owner,
  );

const SCREENS: ReadonlySet<Track.Source> = new Set([Track.Source.ScreenShare, Track.Source.ScreenShareAudio]);

/**
 * A connection can publish any number of tracks, but only one of each source is received. Nothing is received from
 * connections that nobody claims, such as those of banned members.
 */
function receiveWanted(room: Room, watched: ReadonlySet<string>, resolve: CallIdentityResolver): void {
  for (const participant of room.remoteParticipants.values()) {
    const { claimants, verified } = resolve(participant.identity);
    const isClaimed = verified || claimants !== undefined;
    const isWatched = watched.has(streamOwnerOf(participant.identity, resolve));
    for (const publication of participant.trackPublications.values()) {
      const { kind, source } = publication;
      const isShown = source === Track.Source.Unknown ? kind === Track.Kind.Audio : isWatched || !SCREENS.has(source);
      const isWanted = isClaimed && isShown && participant.getTrackPublication(source) === publication;
      if (publication.isDesired !== isWanted) publication.setSubscribed(isWanted);
    }
  }
}
