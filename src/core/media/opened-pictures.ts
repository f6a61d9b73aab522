import type { Release } from '../contracts/release.ts';
import { registerExitReset } from '../exit-resets.ts';
import { HeldValues, type Held } from '../held-values.ts';
import { lazyModule } from '../waves.ts';

const loadOpener = lazyModule('following', () => import('./open-picture.ts'));

/** An image that was read and checked. It may be rendered unless it is too large. */
export interface OpenedPicture extends Held {
  readonly src: string;
  /** Absent for `blob:` and `data:` URLs. */
  readonly blob?: Blob;
  readonly width: number;
  readonly height: number;
}

/** Rendering a photo of 50 million pixels takes half a second. */
const MAX_PIXELS = 50_000_000;

/** By URL. */
const pictures = new HeldValues<OpenedPicture>({ maxEntries: 300, maxIdleBytes: 64 * 2 ** 20 });

export const isTooLargeToDraw = ({ width, height }: Pick<OpenedPicture, 'width' | 'height'>): boolean =>
  width * height > MAX_PIXELS;

/** Null while it is loading, undefined when it can't be shown. */
export const peekPicture = (url: string): OpenedPicture | null | undefined => pictures.peek(url);

/** Loads an image, keeps it until the release, and calls `onReady` when it has loaded or failed. */
export function holdPicture(url: string, onReady: () => void): Release {
  registerExitReset('opened pictures', forgetOpenedPictures);
  return pictures.hold(url, async () => (await loadOpener()).openPicture(url), onReady);
}

export const forgetOpenedPictures = (): void => pictures.clear();
