/** Width through height, from a size written as width, "x" and height. */
export function ratioOf(dim: string | undefined): number | undefined {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(dim ?? '') ?? [];
  const ratio = Number(width) / Number(height);
  return ratio > 0 && Number.isFinite(ratio) ? ratio : undefined;
}

/** As large as the element around it, which has to be a container for sizes. */
export const screenVideoBox = (ratio = 16 / 9) => ({ width: `min(100cqw, ${100 * ratio}cqh)`, aspectRatio: ratio });
