// How a conversation looked when its page was left. At the next start public/boot/last-screen.js shows that in the place
// of the splash, until the program draws the page itself: what was said last can be read before any of it has loaded.
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { writeLocal } from '#src/core/local-storage.ts';
import { LAST_SCREEN_KEY } from '#src/core/names/storage-keys.ts';
import { isBootSettled } from '#src/core/sync/boot-settled.ts';
import { lazyModule } from '#src/core/waves.ts';

/** Taken while the page is being left, when nothing can be loaded any more. */
let takePicture: (() => string | null) | undefined;
lazyModule('page', async () => {
  takePicture = (await import('./picture-of-page.ts')).pictureOfPage;
});

export function watchLastScreen(): Release {
  const onLeave = () => {
    // Whoever leaves before that has seen the one that is kept.
    if (takePicture && isBootSettled()) writeLocal(LAST_SCREEN_KEY, takePicture());
  };
  window.addEventListener('pagehide', onLeave);
  const stop = () => window.removeEventListener('pagehide', onLeave);
  const unregister = registerExitReset('last screen', () => {
    stop();
    writeLocal(LAST_SCREEN_KEY, null);
  });
  return () => {
    stop();
    unregister();
  };
}
