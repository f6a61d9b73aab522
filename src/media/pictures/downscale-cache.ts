// Small copies of large images. All components that show an image at the same size share a copy.
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { HeldValues, type Held } from '#src/core/held-values.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { DecodedAnimation } from './decoded-animation.ts';

const loadDownscaler = lazyModule('following', () => import('./downscale-image.ts'));

/** Attribute of image elements that show a copy. Contains the URL of the original. */
export const COPY_OF = 'data-copy-of';

export interface StillCopy extends Held {
  /** URL for an image element. */
  readonly src: string;
}

/** An image, or the frames of an animated one. */
export type SmallCopy = StillCopy | DecodedAnimation;

export interface CopyRequest {
  readonly url: string;
  /** The shorter side, in pixels. */
  readonly size: number;
  /** Whether to use only the first frame of an animated image. */
  readonly still: boolean;
}

/** Null while the copy is being made. Undefined if the image can't be shown. */
export type CopyState = SmallCopy | null | undefined;

const copies = new HeldValues<SmallCopy>({ maxEntries: 400, maxIdleBytes: 64 * 2 ** 20 });
/** Images as they looked when the page was left, by their original URL. */
const lastShown = new Map<string, string>();

export const canDownscale = (): boolean =>
  typeof createImageBitmap === 'function' && typeof OffscreenCanvas === 'function';

export const peekCopy = (request: CopyRequest): CopyState => copies.peek(keyOf(request));

/** What to show of an image until its copy is ready. */
export const peekLastShown = (url: string): string | undefined => lastShown.get(url);

export function keepLastShown(lastScreen: ParentNode): void {
  registerExitReset('small pictures', clearDownscaleCache);
  for (const image of lastScreen.querySelectorAll('img')) {
    const src = image.getAttribute('src');
    if (src) lastShown.set(image.getAttribute(COPY_OF) ?? src, src);
  }
}

/** Keeps a copy until it is released, and calls `onReady` when it is available. */
export function holdCopy(request: CopyRequest, onReady: () => void): Release {
  registerExitReset('small pictures', clearDownscaleCache);
  return copies.hold(keyOf(request), async () => (await loadDownscaler()).downscaleImage(request), onReady);
}

export function clearDownscaleCache(): void {
  copies.clear();
  lastShown.clear();
}

const keyOf = ({ url, size, still }: CopyRequest): string => `${still ? 's' : 'a'}${size}|${url}`;
