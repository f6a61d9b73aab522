// Saves what a conversation looked like when its page was left. At the next start, public/boot/last-screen.js shows
// that instead of the splash until the app renders the page itself. So the last messages can be read before any code is
// loaded.
import { steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { ACTIVE_PUBKEY_KEY, LAST_SCREEN_KEY } from '#src/core/names/storage-keys.ts';
import { isBootSettled } from '#src/core/sync/boot-settled.ts';
import { lazyModule } from '#src/core/waves.ts';

/** Loaded in advance, because nothing can be loaded any more while the page is being left. */
let takePicture: (() => string | null) | undefined;
lazyModule('page', async () => {
  takePicture = (await import('./picture-of-page.ts')).pictureOfPage;
});

/** After this time, the user has stayed on the page after all. */
const LEAVING_MS = 3_000;

interface EarlyPicture {
  readonly text: string | null;
  readonly takenMs: number;
  readonly account: string | null;
}

export function watchLastScreen(): Release {
  let early: EarlyPicture | undefined;
  // Before that, the page may still show the previously saved screen.
  const canTake = () => takePicture !== undefined && isBootSettled();
  // The next page is still loading at this time. A snapshot taken only in `pagehide` would delay it.
  const onAsked = () =>
    setTimeout(() => {
      if (!canTake()) return;
      early = { text: takePicture!(), takenMs: steadyMs(), account: readLocal(ACTIVE_PUBKEY_KEY) };
    });
  const onLeave = () => {
    if (!canTake()) return;
    const isTrue = early && steadyMs() - early.takenMs < LEAVING_MS && early.account === readLocal(ACTIVE_PUBKEY_KEY);
    writeLocal(LAST_SCREEN_KEY, isTrue ? early!.text : takePicture!());
  };
  window.addEventListener('beforeunload', onAsked);
  window.addEventListener('pagehide', onLeave);
  const stop = () => {
    window.removeEventListener('beforeunload', onAsked);
    window.removeEventListener('pagehide', onLeave);
  };
  const unregister = registerExitReset('last screen', () => {
    stop();
    writeLocal(LAST_SCREEN_KEY, null);
  });
  return () => {
    stop();
    unregister();
  };
}
