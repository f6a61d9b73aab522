import { type RemoteAudioTrack, Track } from 'livekit-client';
import { useEffect } from 'react';
import { useCallIdentityResolver, useStreamWatching } from '../../context.ts';
import { streamOwnerOf } from '../../stage/people.ts';
import type { CallIdentity } from '../../types.ts';
import { type RoomParticipant, useRoomState } from '../room-state.ts';
import { useScreenVolume, useVoiceVolume } from './volumes.ts';

/** Plays what the others say, and the sound of the screens that the person watches. */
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

/** A client decides by itself what it calls its tracks, so all but the screen's sound count as the person's voice. */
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

/** Browsers decode only what an element takes, and the recorder and the marks of who speaks need it too. */
function Unheard({ track: { mediaStreamTrack } }: Pick<SoundProps, 'track'>): null {
  useEffect(() => {
    const output = new Audio();
    output.muted = true;
    output.srcObject = new MediaStream([mediaStreamTrack]);
    output.play().catch(() => {}); // It was taken away at once.
    return () => {
      output.srcObject = null;
    };
  }, [mediaStreamTrack]);
  return null;
}
