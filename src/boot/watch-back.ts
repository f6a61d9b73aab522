// Back closes the topmost overlay before it leaves the page. On phones, the shell reports the button. In browsers the
// history moves by itself, so extra history entries serve as guards while something is open.
import { flushSync } from 'react-dom';
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { minimizeApp } from '#src/core/native/minimize-app.ts';
import { onNativeEvent } from '#src/core/native/native-plugin.ts';
import { countGuarded, runBackHandlers, runGuardedHandlers, subscribeGuarded } from '#src/shell/gestures/back-stack.ts';
import { guardCount, isStepUnderway, setGuardCount } from '#src/shell/routes/history-steps.ts';
import { hasPageBefore } from '#src/shell/routes/navigation.ts';

export const watchBack = (): Release => (isNativePlatform() ? watchPhoneBack() : watchBrowserBack());

const watchPhoneBack = (): Release =>
  onNativeEvent('App', 'backButton', () => {
    if (runBackHandlers()) return;
    if (hasPageBefore()) history.back();
    else minimizeApp();
  });

function watchBrowserBack(): Release {
  /** The guards that the user can remove by going back. */
  let guards = { count: 0, page: pageKey() };
  let planned: ReturnType<typeof setTimeout> | undefined;

  const adjust = () => {
    planned = undefined;
    if (!isStepUnderway()) setGuardCount(countGuarded());
    guards = { count: guardCount(), page: pageKey() };
  };
  // Deferred, because closing one overlay often opens another.
  const plan = () => void (planned ??= setTimeout(adjust));
  const onPop = () => {
    const taken = guards.page === pageKey() ? guards.count - guardCount() : 0;
    guards = { count: guardCount(), page: pageKey() };
    // The overlay must be gone before the router renders the navigation.
    if (!isStepUnderway()) for (let left = taken; left > 0; left--) flushSync(runGuardedHandlers);
    plan();
  };

  const stopFollowing = subscribeGuarded(plan);
  window.addEventListener('popstate', onPop);
  plan(); // After a reload, the page has its guards but no open overlay.
  return () => {
    stopFollowing();
    window.removeEventListener('popstate', onPop);
    clearTimeout(planned);
  };
}

/** Distinguishes entries of different pages. */
const pageKey = (): unknown => (history.state as { key?: unknown } | null)?.key;
