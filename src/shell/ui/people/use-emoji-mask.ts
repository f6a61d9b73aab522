import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { lazyModule } from '#src/core/waves.ts';
import { isAvatarShape } from './avatar-shape.ts';

type Masks = typeof import('./emoji-mask.ts');

/** Few avatars have a shape. */
const loadMasks = lazyModule('page', () => import('./emoji-mask.ts'));

const changes = new Listeners();
const notify = () => changes.notify();
let masks: Masks | undefined;
let loading: Promise<void> | undefined;

/** The URL of an avatar's mask. Empty without a shape, and until the mask can be generated. */
export const useEmojiMask = (shape = ''): string =>
  useSyncExternalStore(
    subscribe,
    () => (isAvatarShape(shape) ? maskOf(shape) : ''),
    () => '',
  );

const subscribe = (listener: () => void): Release => changes.subscribe(listener);

function maskOf(shape: string): string {
  loading ??= loadMasks.ahead().then(
    (loaded) => {
      masks = loaded;
      notify();
    },
    () => {}, // Avatars stay round.
  );
  return masks?.emojiMaskUrl(shape, notify) ?? '';
}
