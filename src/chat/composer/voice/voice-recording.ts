// The format of recorded voice messages, and the formats that browsers support.

export const MAX_VOICE_SECONDS = 60;
export const VOICE_WAVEFORM_BARS = 100;

export interface VoiceRecording {
  readonly audio: Blob;
  /** Can be fractional. */
  readonly seconds: number;
  /** The loudness over time, from 0 to 100. */
  readonly waveform: readonly number[];
}

/** In order of preference, each with its file extension. */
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

/** Opus needs half the bit rate of other codecs. */
export const voiceBitrateFor = (mime: string): number => (mime.includes('opus') ? 32_000 : 64_000);

export const voiceFileExtension = (mime: string): string => new Map(FORMATS).get(mime) ?? '.webm';

/** The maximum of each section. */
export function downsamplePeaks(levels: readonly number[], bars: number): readonly number[] {
  if (levels.length <= bars) return levels;
  const start = (bar: number) => Math.floor((bar * levels.length) / bars);
  return Array.from({ length: bars }, (_, bar) => Math.max(0, ...levels.slice(start(bar), start(bar + 1))));
}
