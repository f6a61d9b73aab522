// Back closes what lies on top before it leaves the page. On phones the shell reports the button; elsewhere the browser
// goes back by itself, so entries of the history stand guard while something is open.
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
  /** Those that the person may take away by going back. */
  let guards = { count: 0, page: pageKey() };
  let planned: ReturnType<typeof setTimeout> | undefined;

  const adjust = () => {
    planned = undefined;
    if (!isStepUnderway()) setGuardCount(countGuarded());
    guards = { count: guardCount(), page: pageKey() };
  };
  // What closes often gives way to something else that opens.
  const plan = () => void (planned ??= setTimeout(adjust));
  const onPop = () => {
    const taken = guards.page === pageKey() ? guards.count - guardCount() : 0;
    guards = { count: guardCount(), page: pageKey() };
    // What closes is gone before the router draws the step back.
    if (!isStepUnderway()) for (let left = taken; left > 0; left--) flushSync(runGuardedHandlers);
    plan();
  };

  const stopFollowing = subscribeGuarded(plan);
  window.addEventListener('popstate', onPop);
  plan(); // A page that was loaded again has its guards and nothing open.
  return () => {
    stopFollowing();
    window.removeEventListener('popstate', onPop);
    clearTimeout(planned);
  };
}

/** Tells entries of different pages apart. */
const pageKey = (): unknown => (history.state as { key?: unknown } | null)?.key;
