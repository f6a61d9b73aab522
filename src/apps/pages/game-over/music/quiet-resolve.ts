import { cutAbove, cutBelow, quarterRate } from './filters.ts';
import { playNote, STEP_SECS, type Voice } from './play-note.ts';
import { arrangeVoices, BARS, STEPS_IN_BAR, type VoiceName } from './score.ts';

export const SAMPLE_RATE = 44_100;
/** The edges of pulses fall between samples, which is heard as false tones unless there are many. */
const FINE_RATE = 4 * SAMPLE_RATE;
const LOOP_SECS = BARS * STEPS_IN_BAR * STEP_SECS;
/** In which the last notes die away. */
const TAIL_SECS = 0.6;
const PEAK = 0.77;

const VOICES: Readonly<Record<VoiceName, Voice>> = {
  lead: { duty: 0.5, gate: 0.92, attack: 1, sustain: 0.7, decaySecs: 0.25, hasVibrato: true, gain: 0.22 },
  lead2: { duty: 0.125, gate: 0.92, attack: 1, sustain: 0.65, decaySecs: 0.3, hasVibrato: true, gain: 0.16 },
  arp: { duty: 0.25, gate: 0.7, attack: 0.9, sustain: 0.35, decaySecs: 0.1, hasVibrato: false, gain: 0.36 },
  bass: { gate: 0.88, attack: 1, sustain: 1, decaySecs: 1, hasVibrato: false, gain: 0.42 },
};

/** What the worker posts for each message that it gets. */
export interface MusicAnswer {
  /** Nothing when the device has no memory for it. */
  readonly samples: Float32Array<ArrayBuffer> | null;
}

/** The music of the game-over screen: 50 seconds that begin again without a seam. Takes seconds, so a worker does it. */
export function renderQuietResolve(): Float32Array<ArrayBuffer> {
  const fine = new Float32Array(Math.trunc((LOOP_SECS + TAIL_SECS) * FINE_RATE));
  const parts = arrangeVoices();
  for (const name of ['lead', 'lead2', 'arp', 'bass'] as const) {
    for (const note of parts[name]) playNote(fine, FINE_RATE, VOICES[name], note);
  }
  const sound = quarterRate(fine);
  cutBelow(sound, 30, SAMPLE_RATE);
  cutAbove(sound, 14_000, SAMPLE_RATE);
  return closeLoop(sound, Math.round(LOOP_SECS * SAMPLE_RATE));
}

/** What sounds on after the end is heard over the beginning. */
function closeLoop(sound: Float32Array, length: number): Float32Array<ArrayBuffer> {
  const loop = sound.slice(0, length);
  for (let at = length; at < sound.length; at++) loop[at - length]! += sound[at]!;
  const loudest = loop.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);
  return loudest === 0 ? loop : loop.map((sample) => (sample / loudest) * PEAK);
}
