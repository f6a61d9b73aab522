const WAVEFORM_BARS = 48;

/** The loudness values that a voice message carries. */
export const parseWaveform = (text: string | undefined): number[] =>
  (text ?? '')
    .split(/\s+/)
    .map((piece) => Number.parseInt(piece, 10))
    .filter(Number.isFinite);

/** The heights to draw: the values themselves, or the loudest of each stretch when there are more than fit. */
export function resampleWaveform(values: readonly number[] = []): number[] {
  if (values.length === 0) return Array.from({ length: WAVEFORM_BARS }, () => 20);
  if (values.length <= WAVEFORM_BARS) return [...values];
  const stretch = values.length / WAVEFORM_BARS;
  return Array.from({ length: WAVEFORM_BARS }, (_, bar) =>
    values.slice(Math.floor(bar * stretch), Math.floor((bar + 1) * stretch)).reduce((a, b) => Math.max(a, b), 0),
  );
}
