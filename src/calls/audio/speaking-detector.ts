import { type Room, Track } from 'livekit-client';
import { useEffect, useState } from 'react';
import { every, steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { useMediaRoom } from '../rooms/room-state.ts';
import type { MediaIdentity } from '../types.ts';
import { roomAudioContext } from './audio-output.ts';
import { hear, loudestFirst, loudnessOf, SILENT, type Voice } from './hear-voices.ts';

const SAMPLES = 512;
const SAMPLING_MS = 50;

/**
 * The current speakers, loudest first; `undefined` if this can't be measured. The media server reports them a second
 * later.
 */
export function useSpeakingDetector(): readonly MediaIdentity[] | undefined {
  const room = useMediaRoom();
  const [speakers, setSpeakers] = useState<readonly MediaIdentity[]>();
  useEffect(() => watchSpeakers(room, setSpeakers), [room]);
  return speakers;
}

interface Microphone {
  readonly identity: MediaIdentity;
  readonly isMuted: boolean;
  readonly media: MediaStreamTrack;
}

interface Ear {
  readonly media: MediaStreamTrack;
  /** Undefined if the browser doesn't allow measuring this microphone. */
  readonly source?: MediaStreamAudioSourceNode;
  readonly analyser?: AnalyserNode;
}

function watchSpeakers(room: Room, onChange: (speakers?: readonly MediaIdentity[]) => void): Release {
  const buffer = new Float32Array(SAMPLES);
  let context: AudioContext | undefined;
  let ears = new Map<MediaIdentity, Ear>();
  let voices = new Map<MediaIdentity, Voice>();
  let published: string | undefined;

  const publish = (speakers?: readonly MediaIdentity[]) => {
    const text = speakers?.join('\n');
    if (text === published) return;
    published = text;
    onChange(speakers);
  };
  const listen = () => {
    const microphones = microphonesIn(room);
    const present = roomAudioContext(room);
    if (present !== context) {
      // Nodes of a closed context no longer receive sound.
      closeEars(ears);
      ears = new Map();
      context = present;
    }
    if (context?.state !== 'running') return publish();
    ears = openEars(context, microphones, ears);
    const nowMs = steadyMs();
    voices = new Map(
      microphones.map(({ identity, isMuted }) => {
        const analyser = ears.get(identity)?.analyser;
        analyser?.getFloatTimeDomainData(buffer);
        const loudness = analyser ? loudnessOf(buffer) : 0;
        return [identity, hear(voices.get(identity) ?? SILENT, { isMuted, loudness, nowMs })];
      }),
    );
    publish(loudestFirst(voices));
  };
  if (typeof AnalyserNode === 'undefined' || !('getFloatTimeDomainData' in AnalyserNode.prototype)) return () => {};
  listen();
  const stop = every(SAMPLING_MS, listen);
  return () => {
    stop();
    closeEars(ears);
  };
}

const microphonesIn = ({ localParticipant, remoteParticipants }: Room): Microphone[] =>
  [localParticipant, ...remoteParticipants.values()].flatMap((participant) => {
    const publication = participant.getTrackPublication(Track.Source.Microphone);
    const media = publication?.track?.mediaStreamTrack;
    return media ? { identity: participant.identity, isMuted: publication.isMuted, media } : [];
  });

/** Returns one analyser per microphone and reuses existing ones. */
function openEars(
  context: AudioContext,
  microphones: readonly Microphone[],
  before: ReadonlyMap<MediaIdentity, Ear>,
): Map<MediaIdentity, Ear> {
  const ears = new Map<MediaIdentity, Ear>();
  for (const { identity, media } of microphones) {
    const known = before.get(identity);
    ears.set(identity, known?.media === media ? known : openEar(context, media));
  }
  closeEars([...before].filter(([identity, ear]) => ears.get(identity) !== ear));
  return ears;
}

function openEar(context: AudioContext, media: MediaStreamTrack): Ear {
  try {
    const source = context.createMediaStreamSource(new MediaStream([media]));
    const analyser = new AnalyserNode(context, { fftSize: SAMPLES, smoothingTimeConstant: 0 });
    source.connect(analyser);
    return { media, source, analyser };
  } catch {
    // For instance if the microphone has another sample rate than the speakers. Other microphones are still measured.
    return { media };
  }
}

function closeEars(ears: Iterable<readonly [MediaIdentity, Ear]>): void {
  for (const [, { source }] of ears) source?.disconnect();
}
