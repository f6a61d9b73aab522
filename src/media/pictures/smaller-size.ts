/** A copy is worth its while when it spares more than a third of the edge. */
export const MIN_GAIN = 1.5;

/** With this short side; nothing when the picture is hardly larger. */
export function smallerSize(width: number, height: number, shortSide: number) {
  const scale = shortSide / Math.min(width, height);
  return scale * MIN_GAIN >= 1 ? undefined : scaledSize(width, height, scale);
}

export const scaledSize = (width: number, height: number, scale: number) => ({
  width: Math.max(1, Math.round(width * scale)),
  height: Math.max(1, Math.round(height * scale)),
});
