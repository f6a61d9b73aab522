import type { Release } from '../contracts/release.ts';
import { registerExitReset } from '../exit-resets.ts';
import { HeldValues, type Held } from '../held-values.ts';
import { lazyModule } from '../waves.ts';

const loadOpener = lazyModule('following', () => import('./open-picture.ts'));

/** A picture that was read, and that may be drawn if it isn't too large. */
export interface OpenedPicture extends Held {
  /** For an image element. */
  readonly src: string;
  /** Absent where the page had it already. */
  readonly blob?: Blob;
  readonly width: number;
  readonly height: number;
}

/** A photo of 50 million pixels is drawn in half a second. */
const MAX_PIXELS = 50_000_000;

/** By their addresses. */
const pictures = new HeldValues<OpenedPicture>({ maxEntries: 300, maxIdleBytes: 64 * 2 ** 20 });

export const isTooLargeToDraw = ({ width, height }: Pick<OpenedPicture, 'width' | 'height'>): boolean =>
  width * height > MAX_PIXELS;

/** Null while it is read, nothing when it can't be shown. */
export const peekPicture = (url: string): OpenedPicture | null | undefined => pictures.peek(url);

/** Reads a picture, keeps it for as long as somebody shows it, and calls when it is there. */
export function holdPicture(url: string, onReady: () => void): Release {
  registerExitReset('opened pictures', forgetOpenedPictures);
  return pictures.hold(url, async () => (await loadOpener()).openPicture(url), onReady);
}

export const forgetOpenedPictures = (): void => pictures.clear();
