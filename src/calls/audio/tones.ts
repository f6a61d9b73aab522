// The sounds that a call makes by itself.
import { isAndroid } from '#src/core/config/platform.ts';
import { every } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';

/** In hertz, seconds from the beginning, and seconds that it lasts. */
type Note = readonly [frequency: number, startSecs: number, lastsSecs: number];

const RAMP_SECS = 0.02;

let context: AudioContext | undefined;

/** Nothing where there is no sound. */
function toneContext(): AudioContext | undefined {
  try {
    context ??= new AudioContext(isAndroid() ? { latencyHint: 'playback' } : {});
  } catch {
    return undefined;
  }
  if (context.state === 'suspended') context.resume().catch(() => {}); // Without a press it stays silent.
  return context;
}

function play(peak: number, notes: readonly Note[]): OscillatorNode[] {
  const audio = toneContext();
  if (!audio) return [];
  return notes.map(([frequency, startSecs, lastsSecs]) => {
    const start = audio.currentTime + startSecs;
    const oscillator = new OscillatorNode(audio, { frequency });
    const volume = new GainNode(audio, { gain: 0 });
    volume.gain.setValueAtTime(0, start);
    volume.gain.linearRampToValueAtTime(peak, start + RAMP_SECS);
    volume.gain.linearRampToValueAtTime(0, start + lastsSecs);
    oscillator.connect(volume).connect(audio.destination);
    oscillator.start(start);
    oscillator.stop(start + lastsSecs + RAMP_SECS);
    return oscillator;
  });
}

const toneOf =
  (peak: number, ...notes: readonly Note[]) =>
  (): void =>
    void play(peak, notes);

export const playJoinTone = toneOf(0.12, [1046.5, 0, 0.12], [1318.5, 0.1, 0.16]);
export const playLeaveTone = toneOf(0.1, [1318.5, 0, 0.12], [987.77, 0.1, 0.18]);
export const playMuteTone = toneOf(0.09, [440, 0, 0.07], [349.23, 0.06, 0.1]);
export const playUnmuteTone = toneOf(0.09, [349.23, 0, 0.07], [440, 0.06, 0.1]);
export const playScreenShareStartTone = toneOf(0.11, [1046.5, 0, 0.1], [1318.5, 0.09, 0.1], [1568, 0.18, 0.18]);
export const playScreenShareStopTone = toneOf(0.11, [1568, 0, 0.1], [1318.5, 0.09, 0.1], [1046.5, 0.18, 0.18]);

const RING: readonly Note[] = [
  [1046.5, 0, 0.15],
  [1318.5, 0.16, 0.15],
  [1046.5, 0.32, 0.15],
  [1318.5, 0.48, 0.22],
];
const RING_EVERY_MS = 2_000;
const RINGBACK: readonly Note[] = [
  [440, 0, 1.4],
  [480, 0, 1.4],
];
const RINGBACK_EVERY_MS = 3_000;

let stopRing: Release | undefined;
let stopRingback: Release | undefined;

/** Somebody calls this person. */
export function startRingTone(): void {
  if (stopRing) return;
  let sounding = play(0.14, RING);
  const silence = () => {
    for (const oscillator of sounding) oscillator.stop();
  };
  const stopRepeating = every(RING_EVERY_MS, () => {
    // Before the first press on the page nothing sounds, and then all that has waited does at once.
    silence();
    sounding = play(0.14, RING);
  });
  stopRing = () => {
    stopRepeating();
    silence();
  };
}

/** At once, in the middle of the pattern too. */
export function stopRingTone(): void {
  stopRing?.();
  stopRing = undefined;
}

/** The other one's device rings. */
export function startRingbackTone(): void {
  if (stopRingback) return;
  const ring = toneOf(0.05, ...RINGBACK);
  ring();
  stopRingback = every(RINGBACK_EVERY_MS, ring);
}

/** One that sounds already plays to its end. */
export function stopRingbackTone(): void {
  stopRingback?.();
  stopRingback = undefined;
}
