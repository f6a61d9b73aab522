// Sounds that the app plays for calls.
import { isAndroid } from '#src/core/config/platform.ts';
import { every } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';

/** Frequency in Hz, start and duration in seconds. */
type Note = readonly [frequency: number, startSecs: number, lastsSecs: number];

const RAMP_SECS = 0.02;

let context: AudioContext | undefined;

/** `undefined` if audio isn't available. */
function toneContext(): AudioContext | undefined {
  try {
    context ??= new AudioContext(isAndroid() ? { latencyHint: 'playback' } : {});
  } catch {
    return undefined;
  }
  // Stays silent until the user has pressed something.
  if (context.state === 'suspended') context.resume().catch(() => {});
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

/** Rings for an incoming call. */
export function startRingTone(): void {
  if (stopRing) return;
  let sounding = play(0.14, RING);
  const silence = () => {
    for (const oscillator of sounding) oscillator.stop();
  };
  const stopRepeating = every(RING_EVERY_MS, () => {
    // Until the first press on the page, tones are queued and would then all play at once, so the previous ones are
    // stopped.
    silence();
    sounding = play(0.14, RING);
  });
  stopRing = () => {
    stopRepeating();
    silence();
  };
}

/** Stops immediately, even in the middle of a tone. */
export function stopRingTone(): void {
  stopRing?.();
  stopRing = undefined;
}

/** Plays while the other person's device is ringing. */
export function startRingbackTone(): void {
  if (stopRingback) return;
  const ring = toneOf(0.05, ...RINGBACK);
  ring();
  stopRingback = every(RINGBACK_EVERY_MS, ring);
}

/** A tone that is already playing finishes. */
export function stopRingbackTone(): void {
  stopRingback?.();
  stopRingback = undefined;
}
