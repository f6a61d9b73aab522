// What a recorded voice message is, and what browsers can make of it.

export const MAX_VOICE_SECONDS = 60;
export const VOICE_WAVEFORM_BARS = 100;

export interface VoiceRecording {
  readonly audio: Blob;
  /** With parts of a second. */
  readonly seconds: number;
  /** How loud it is along its length, from 0 to 100. */
  readonly waveform: readonly number[];
}

/** The best first, each with the ending of its files. */
const FORMATS: readonly (readonly [mime: string, extension: string])[] = [
  ['audio/mp4', '.m4a'],
  ['audio/mp4;codecs=aac', '.m4a'],
  ['audio/aac', '.aac'],
  ['audio/webm;codecs=opus', '.webm'],
  ['audio/webm', '.webm'],
  ['audio/ogg;codecs=opus', '.ogg'],
];

export const preferredVoiceMime = (isSupported: (mime: string) => boolean): string =>
  FORMATS.find(([mime]) => isSupported(mime))?.[0] ?? 'audio/webm';

/** Opus needs half of what others do. */
export const voiceBitrateFor = (mime: string): number => (mime.includes('opus') ? 32_000 : 64_000);

export const voiceFileExtension = (mime: string): string => new Map(FORMATS).get(mime) ?? '.webm';

/** The loudest of each stretch. */
export function downsamplePeaks(levels: readonly number[], bars: number): readonly number[] {
  if (levels.length <= bars) return levels;
  const start = (bar: number) => Math.floor((bar * levels.length) / bars);
  return Array.from({ length: bars }, (_, bar) => Math.max(0, ...levels.slice(start(bar), start(bar + 1))));
}
