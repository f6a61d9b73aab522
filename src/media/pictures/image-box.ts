const MAX_WIDTH = 384;
const MAX_HEIGHT = 320;

export interface ImageBox {
  /** In pixels; it gives way where there is less room. */
  readonly width: number;
  readonly aspectRatio: string;
}

/** For a picture whose size nobody knows yet. */
export const DEFAULT_IMAGE_BOX: ImageBox = { width: 320, aspectRatio: '4 / 3' };

/** The place of a picture by its size, written as width, "x" and height. Nothing for a size that leaves no place. */
export function imageBoxFor(dim: string | undefined): ImageBox | undefined {
  const [width = 0, height = 0] = (dim ?? '').split('x').map(Number);
  if (!(width > 0 && height > 0)) return undefined;
  const scale = Math.min(1, MAX_WIDTH / width, MAX_HEIGHT / height);
  if (!(width * scale >= 1 && height * scale >= 1)) return undefined;
  return { width: Math.round(width * scale), aspectRatio: `${width} / ${height}` };
}
