import { cutAbove, cutBelow, quarterRate } from './filters.ts';
import { playNote, STEP_SECS, type Voice } from './play-note.ts';
import { arrangeVoices, BARS, STEPS_IN_BAR, type VoiceName } from './score.ts';

export const SAMPLE_RATE = 44_100;
/** The edges of pulses fall between samples, which causes aliasing at a lower rate. */
const FINE_RATE = 4 * SAMPLE_RATE;
const LOOP_SECS = BARS * STEPS_IN_BAR * STEP_SECS;
/** The time in which the last notes fade out. */
const TAIL_SECS = 0.6;
const PEAK = 0.77;

const VOICES: Readonly<Record<VoiceName, Voice>> = {
  lead: { duty: 0.5, gate: 0.92, attack: 1, sustain: 0.7, decaySecs: 0.25, hasVibrato: true, gain: 0.22 },
  lead2: { duty: 0.125, gate: 0.92, attack: 1, sustain: 0.65, decaySecs: 0.3, hasVibrato: true, gain: 0.16 },
  arp: { duty: 0.25, gate: 0.7, attack: 0.9, sustain: 0.35, decaySecs: 0.1, hasVibrato: false, gain: 0.36 },
  bass: { gate: 0.88, attack: 1, sustain: 1, decaySecs: 1, hasVibrato: false, gain: 0.42 },
};

/** The worker's answer to each message. */
export interface MusicAnswer {
  /** Null when the device doesn't have enough memory. */
  readonly samples: Float32Array<ArrayBuffer> | null;
}

/**
 * The music of the game-over screen: 50 seconds that repeat seamlessly. Takes seconds to compute, so it runs in a
 * worker.
 */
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

/** Notes that fade out after the end are mixed into the beginning. */
function closeLoop(sound: Float32Array, length: number): Float32Array<ArrayBuffer> {
  const loop = sound.slice(0, length);
  for (let at = length; at < sound.length; at++) loop[at - length]! += sound[at]!;
  const loudest = loop.reduce((peak, sample) => Math.max(peak, Math.abs(sample)), 0);
  return loudest === 0 ? loop : loop.map((sample) => (sample / loudest) * PEAK);
}
