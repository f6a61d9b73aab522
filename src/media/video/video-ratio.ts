/** Width divided by height, from a size such as "800x600". */
export function ratioOf(dim: string | undefined): number | undefined {
  const [, width, height] = /^(\d+)x(\d+)$/.exec(dim ?? '') ?? [];
  const ratio = Number(width) / Number(height);
  return ratio > 0 && Number.isFinite(ratio) ? ratio : undefined;
}

/** As large as the element around it, which has to be a size container. */
export const screenVideoBox = (ratio = 16 / 9) => ({ width: `min(100cqw, ${100 * ratio}cqh)`, aspectRatio: ratio });
