import { Track } from 'livekit-client';
import { useEffect } from 'react';
import { useCallIdentityResolver, useStreamWatching } from '../../context.ts';
import { streamOwnerOf } from '../../stage/people.ts';
import { type RoomTrack, useRoomState } from '../room-state.ts';

/** Plays what the others say, and the sound of the screens that the person watches. */
export function RemoteAudio() {
  const { participants } = useRoomState();
  const { watching } = useStreamWatching();
  const resolve = useCallIdentityResolver();
  return participants
    .filter(({ isLocal }) => !isLocal)
    .flatMap(({ identity, tracks }) =>
      tracks
        .filter((track) => isHeard(track, watching.has(streamOwnerOf(identity, resolve))))
        .map(({ sid, track }) => track && <Sound key={`${identity}:${sid}`} track={track} />),
    );
}

const isHeard = ({ source, track }: RoomTrack, isWatched: boolean): boolean =>
  track?.kind === Track.Kind.Audio && (source !== Track.Source.ScreenShareAudio || isWatched);

function Sound({ track }: { readonly track: Track }): null {
  useEffect(() => {
    const output = track.attach();
    return () => void track.detach(output);
  }, [track]);
  return null;
}
