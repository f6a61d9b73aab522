import type { Note } from './score.ts';

export interface Voice {
  /** The fraction of its period during which a pulse is high. Without it, the wave is a stepped triangle. */
  readonly duty?: number;
  /** The fraction of its length during which a note sounds. */
  readonly gate: number;
  /** The level falls from `attack` to `sustain`. */
  readonly attack: number;
  readonly sustain: number;
  readonly decaySecs: number;
  readonly hasVibrato: boolean;
  readonly gain: number;
}

/** An eighth note at 115 beats per minute. */
export const STEP_SECS = 60 / 115 / 2;

/** Short notes are separated from each other. */
const SHORT_GATE = 0.75;
const RELEASE_SECS = 0.012;
/** For what still sounds after the release. */
const TAIL_SECS = 0.02;
const SCOOP_SECS = 0.06;
const VIBRATO_FROM_SECS = 0.6;

/** Adds a note to `sound`, which has `rate` samples per second. */
export function playNote(sound: Float32Array, rate: number, voice: Voice, note: Note): void {
  const { duty, attack, sustain, gain } = voice;
  const gate = note.length > 1 ? voice.gate : Math.min(voice.gate, SHORT_GATE);
  const soundsSecs = note.length * STEP_SECS * gate;
  const start = Math.trunc(note.start * STEP_SECS * rate);
  const count = Math.min(Math.trunc((soundsSecs + TAIL_SECS) * rate), sound.length - start);
  const release = Math.trunc(soundsSecs * rate);
  const frequency = 440 * 2 ** ((note.midi - 69) / 12);
  const vibrates = voice.hasVibrato && soundsSecs > VIBRATO_FROM_SECS;
  const isBent = note.isScooped || vibrates;
  const fall = Math.exp(-1 / (voice.decaySecs * rate));
  const loudness = note.velocity * gain;
  let aboveSustain = attack - sustain;
  let phase = 0;
  for (let at = 0; at < count; at++) {
    const wave = duty === undefined ? steppedTriangle(phase) : phase < duty ? 1 : -1;
    let level = sustain + aboveSustain;
    if (at >= release) level *= Math.max(0, 1 - (at - release) / (RELEASE_SECS * rate));
    // Sixteen volume levels, like on the machines that sounded like this.
    sound[start + at]! += wave * (Math.round(Math.min(1, Math.max(0, level)) * 15) / 15) * loudness;
    aboveSustain *= fall;
    const bend = isBent ? 2 ** (semitonesOff(at / rate, note.isScooped, vibrates) / 12) : 1;
    phase = (phase + (frequency * bend) / rate) % 1;
  }
}

const steppedTriangle = (phase: number): number => Math.round((2 - 4 * Math.abs(phase - 0.5)) * 7.5) / 7.5 - 1;

function semitonesOff(secs: number, isScooped: boolean, vibrates: boolean): number {
  const scoop = isScooped ? -Math.max(0, 1 - secs / SCOOP_SECS) : 0;
  if (!vibrates) return scoop;
  const depth = Math.min(1, Math.max(0, (secs - 0.35) / 0.3)) * 0.28;
  return scoop + depth * Math.sin(2 * Math.PI * 5.6 * secs);
}
