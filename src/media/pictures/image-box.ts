const MAX_WIDTH = 384;
const MAX_HEIGHT = 320;

export interface ImageBox {
  /** In pixels. Gets smaller if there is less space. */
  readonly width: number;
  readonly aspectRatio: string;
}

/** For images of unknown size. */
export const DEFAULT_IMAGE_BOX: ImageBox = { width: 320, aspectRatio: '4 / 3' };

/** The space for an image with this size, such as "800x600". Undefined if nothing would be visible. */
export function imageBoxFor(dim: string | undefined): ImageBox | undefined {
  const [width = 0, height = 0] = (dim ?? '').split('x').map(Number);
  if (!(width > 0 && height > 0)) return undefined;
  const scale = Math.min(1, MAX_WIDTH / width, MAX_HEIGHT / height);
  if (!(width * scale >= 1 && height * scale >= 1)) return undefined;
  return { width: Math.round(width * scale), aspectRatio: `${width} / ${height}` };
}
