export function hasTransparency(
  context: OffscreenCanvasRenderingContext2D,
  { height, width }: OffscreenCanvas,
): boolean {
  const { data } = context.getImageData(0, 0, width, height);
  for (let at = 3; at < data.length; at += 4) if (data[at] !== 255) return true;
  return false;
}
