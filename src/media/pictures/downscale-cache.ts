// Small copies of large pictures, shared by all that show the same picture at the same size.
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { HeldValues, type Held } from '#src/core/held-values.ts';
import { lazyModule } from '#src/core/waves.ts';
import type { DecodedAnimation } from './decoded-animation.ts';

const loadDownscaler = lazyModule('following', () => import('./downscale-image.ts'));

/** On the image element of a copy: the picture's own address. */
export const COPY_OF = 'data-copy-of';

export interface StillCopy extends Held {
  /** For an image element. */
  readonly src: string;
}

/** A picture, or the frames of a moving one. */
export type SmallCopy = StillCopy | DecodedAnimation;

export interface CopyRequest {
  readonly url: string;
  /** The short side in pixels. */
  readonly size: number;
  /** A moving picture becomes its first frame. */
  readonly still: boolean;
}

/** Null while the copy is made, nothing when the picture can't be shown. */
export type CopyState = SmallCopy | null | undefined;

const copies = new HeldValues<SmallCopy>({ maxEntries: 400, maxIdleBytes: 64 * 2 ** 20 });
/** Pictures as the page showed them when it was left, by their addresses. */
const firstLooks = new Map<string, string>();

export const canDownscale = (): boolean =>
  typeof createImageBitmap === 'function' && typeof OffscreenCanvas === 'function';

export const peekCopy = (request: CopyRequest): CopyState => copies.peek(keyOf(request));

/** What to show of a picture until its copy is there. */
export const peekFirstLook = (url: string): string | undefined => firstLooks.get(url);

export function keepFirstLooks(lastScreen: ParentNode): void {
  registerExitReset('small pictures', clearDownscaleCache);
  for (const image of lastScreen.querySelectorAll('img')) {
    const src = image.getAttribute('src');
    if (src) firstLooks.set(image.getAttribute(COPY_OF) ?? src, src);
  }
}

/** Keeps a copy for as long as somebody shows it, and calls when it is there. */
export function holdCopy(request: CopyRequest, onReady: () => void): Release {
  registerExitReset('small pictures', clearDownscaleCache);
  return copies.hold(keyOf(request), async () => (await loadDownscaler()).downscaleImage(request), onReady);
}

export function clearDownscaleCache(): void {
  copies.clear();
  firstLooks.clear();
}

const keyOf = ({ url, size, still }: CopyRequest): string => `${still ? 's' : 'a'}${size}|${url}`;
