// A short tune for celebrations. Browsers allow sound only after a user action, but the reason to celebrate often comes
// later. So the click handler opens the sound, and the caller plays or closes it afterwards.

const BEAT_SECS = 0.22;
const BASE_HZ = 523.25;
const VOLUME = 0.12;
/** Semitones above the base, first beat, length in beats. The last three are a chord. */
const FANFARE_NOTES = [
  [0, 0, 0.5],
  [0, 0.5, 0.25],
  [0, 0.75, 0.25],
  [4, 1, 0.5],
  [7, 1.5, 0.5],
  [12, 2, 1.75],
  [16, 2, 1.75],
  [19, 2, 1.75],
] as const;
const ENDS_AFTER_SECS = 4 * BEAT_SECS + 0.5;

/** Call it in the click handler. Undefined if there is no audio support. */
export function openFanfare(): AudioContext | undefined {
  try {
    return new AudioContext();
  } catch {
    return undefined;
  }
}

/** Call it if there is nothing to celebrate after all. */
export const closeFanfare = (context: AudioContext | undefined): void => void context?.close().catch(() => {});

/** Closes the context at the end. */
export function playFanfare(context: AudioContext, delaySecs = 0): void {
  const start = context.currentTime + delaySecs;
  const volume = context.createGain();
  volume.gain.value = VOLUME;
  volume.connect(context.destination);
  for (const [semitones, beat, beats] of FANFARE_NOTES) {
    const from = start + beat * BEAT_SECS;
    playNote(context, volume, { hz: BASE_HZ * 2 ** (semitones / 12), from, to: from + beats * BEAT_SECS });
  }
  setTimeout(closeFanfare, (delaySecs + ENDS_AFTER_SECS) * 1_000, context);
}

interface Note {
  readonly hz: number;
  /** In the time of the audio context. */
  readonly from: number;
  readonly to: number;
}

/** Starts bright, like brass. */
function playNote(context: AudioContext, output: AudioNode, { hz, from, to }: Note): void {
  const tone = new OscillatorNode(context, { type: 'sawtooth', frequency: hz });
  const filter = new BiquadFilterNode(context, { type: 'lowpass' });
  filter.frequency.setValueAtTime(hz * 1.5, from);
  filter.frequency.linearRampToValueAtTime(hz * 6, from + 0.04);
  filter.frequency.exponentialRampToValueAtTime(hz * 2, to);
  const loudness = new GainNode(context, { gain: 0 });
  loudness.gain.setValueAtTime(0, from);
  loudness.gain.linearRampToValueAtTime(1, from + 0.02);
  loudness.gain.setValueAtTime(0.8, to - 0.03);
  loudness.gain.exponentialRampToValueAtTime(0.001, to + 0.15);
  tone.connect(filter).connect(loudness).connect(output);
  tone.start(from);
  tone.stop(to + 0.2);
}
