const WAVEFORM_BARS = 48;

/** The loudness values in a voice message's metadata. */
export const parseWaveform = (text: string | undefined): number[] =>
  (text ?? '')
    .split(/\s+/)
    .map((piece) => Number.parseInt(piece, 10))
    .filter(Number.isFinite);

/** The bar heights to render: the values themselves, or the maximum of each section if there are too many. */
export function resampleWaveform(values: readonly number[] = []): number[] {
  if (values.length === 0) return Array.from({ length: WAVEFORM_BARS }, () => 20);
  if (values.length <= WAVEFORM_BARS) return [...values];
  const stretch = values.length / WAVEFORM_BARS;
  return Array.from({ length: WAVEFORM_BARS }, (_, bar) =>
    values.slice(Math.floor(bar * stretch), Math.floor((bar + 1) * stretch)).reduce((a, b) => Math.max(a, b), 0),
  );
}
