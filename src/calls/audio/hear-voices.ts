// Decides when a person counts as speaking. Loudness is the root mean square of the samples; 1 is the maximum.
import type { MediaIdentity } from '../types.ts';

export interface Voice {
  readonly isOn: boolean;
  readonly lastLoudMs: number;
  /** The smoothed loudness. */
  readonly level: number;
}

export const SILENT: Voice = { isOn: false, lastLoudMs: 0, level: 0 };

const BEGINS_AT = 0.02;
/** Lower than the threshold to start, so that the indicator doesn't flicker within a word. */
const GOES_ON_AT = 0.01;
const PAUSE_MS = 300;
const SMOOTHING = 0.7;

interface Sound {
  readonly isMuted: boolean;
  readonly loudness: number;
  readonly nowMs: number;
}

export function hear({ isOn, lastLoudMs, level }: Voice, { isMuted, loudness, nowMs }: Sound): Voice {
  const isLoud = !isMuted && loudness >= (isOn ? GOES_ON_AT : BEGINS_AT);
  return {
    isOn: isLoud || (isOn && !isMuted && nowMs - lastLoudMs <= PAUSE_MS),
    lastLoudMs: isLoud ? nowMs : lastLoudMs,
    level: SMOOTHING * level + (1 - SMOOTHING) * loudness,
  };
}

export const loudestFirst = (voices: ReadonlyMap<MediaIdentity, Voice>): MediaIdentity[] =>
  [...voices]
    .filter(([, { isOn }]) => isOn)
    .toSorted(([, a], [, b]) => b.level - a.level)
    .map(([identity]) => identity);

export const loudnessOf = (samples: Float32Array): number =>
  Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
