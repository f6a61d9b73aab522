import { type RemoteAudioTrack, Track } from 'livekit-client';
import { useEffect } from 'react';
import { useCallIdentityResolver, useStreamWatching } from '../../context.ts';
import { streamOwnerOf } from '../../stage/people.ts';
import type { CallIdentity } from '../../types.ts';
import { type RoomParticipant, useRoomState } from '../room-state.ts';
import { useScreenVolume, useVoiceVolume } from './volumes.ts';

/** Plays the voices of others, and the sound of the shared screens that the user watches. */
export function RemoteAudio() {
  const { participants } = useRoomState();
  const { watching } = useStreamWatching();
  const resolve = useCallIdentityResolver();
  return participants
    .filter(({ isLocal }) => !isLocal)
    .map(({ identity, tracks }) => (
      <PersonAudio
        key={identity}
        person={resolve(identity)}
        tracks={tracks}
        isWatched={watching.has(streamOwnerOf(identity, resolve))}
      />
    ));
}

interface PersonAudioProps extends Pick<RoomParticipant, 'tracks'> {
  readonly person: CallIdentity;
  readonly isWatched: boolean;
}

/** Clients choose the sources of their tracks themselves, so everything except a screen's sound counts as voice. */
function PersonAudio({ isWatched, person, tracks }: PersonAudioProps) {
  const voice = useVoiceVolume(person);
  const screen = useScreenVolume(person);
  return tracks.map(({ sid, source, track }) => {
    if (!isSound(track)) return null;
    const isScreen = source === Track.Source.ScreenShareAudio;
    const volume = !isScreen ? voice : isWatched ? screen : 0;
    if (volume > 0) return <Sound key={sid} track={track} volume={volume} />;
    return !isScreen && <Unheard key={sid} track={track} />;
  });
}

const isSound = (track: Track | undefined): track is RemoteAudioTrack => track?.kind === Track.Kind.Audio;

interface SoundProps {
  readonly track: RemoteAudioTrack;
  readonly volume: number;
}

function Sound({ track, volume }: SoundProps): null {
  useEffect(() => track.setVolume(volume), [track, volume]);
  useEffect(() => {
    const output = track.attach();
    return () => void track.detach(output);
  }, [track]);
  return null;
}

/**
 * Plays a track silently. Browsers only decode tracks that an element uses, and the recorder and speaking indicators
 * need this one.
 */
function Unheard({ track: { mediaStreamTrack } }: Pick<SoundProps, 'track'>): null {
  useEffect(() => {
    const output = new Audio();
    output.muted = true;
    output.srcObject = new MediaStream([mediaStreamTrack]);
    output.play().catch(() => {}); // The element was removed immediately.
    return () => {
      output.srcObject = null;
    };
  }, [mediaStreamTrack]);
  return null;
}
