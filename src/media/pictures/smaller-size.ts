/** A copy is only worthwhile if the image is more than this many times as large. */
export const MIN_GAIN = 1.5;

/** The size with this shorter side. Undefined if the image is hardly larger. */
export function smallerSize(width: number, height: number, shortSide: number) {
  const scale = shortSide / Math.min(width, height);
  return scale * MIN_GAIN >= 1 ? undefined : scaledSize(width, height, scale);
}

export const scaledSize = (width: number, height: number, scale: number) => ({
  width: Math.max(1, Math.round(width * scale)),
  height: Math.max(1, Math.round(height * scale)),
});
