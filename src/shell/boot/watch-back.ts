// Back closes what lies on top before it leaves the page. On phones the shell reports the button; elsewhere the browser
// goes back by itself, so an entry of the history stands guard while something is open.
import { flushSync } from 'react-dom';
import { deviceMs } from '#src/core/clock.ts';
import { isNativePlatform } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { minimizeApp } from '#src/core/native/minimize-app.ts';
import { onNativeEvent } from '#src/core/native/native-plugin.ts';
import { hasBackGuards, runBackGuards, runBackHandlers, subscribeBackGuards } from '#src/shell/gestures/back-stack.ts';
import { hasPageBefore } from '#src/shell/routes/navigation.ts';

/** The browser may never report the step back that removes a guard. */
const SETTLE_MS = 1_000;

export const watchBack = (): Release => (isNativePlatform() ? watchPhoneBack() : watchBrowserBack());

const watchPhoneBack = (): Release =>
  onNativeEvent('App', 'backButton', () => {
    if (runBackHandlers()) return;
    if (hasPageBefore()) history.back();
    else minimizeApp();
  });

type GuardedState = { readonly sarvikBackGuard?: string } | null;

function watchBrowserBack(): Release {
  /** Of the guard on top of the history. */
  let guardId: string | undefined;
  /** Guards that lie under newer pages. */
  const buried = new Set<string>();
  let count = 0;
  let settling: ReturnType<typeof setTimeout> | undefined;
  let planned: ReturnType<typeof setTimeout> | undefined;

  const idOnTop = () => (history.state as GuardedState)?.sarvikBackGuard;
  const endSettling = () => {
    clearTimeout(settling);
    settling = undefined;
  };
  const plan = () => {
    planned ??= setTimeout(() => {
      planned = undefined;
      adjust();
    });
  };
  const adjust = () => {
    if (settling !== undefined) return;
    if (guardId !== undefined && idOnTop() !== guardId) {
      buried.add(guardId);
      guardId = undefined;
    }
    if (hasBackGuards()) {
      if (guardId !== undefined) return;
      guardId = `${deviceMs().toString(36)}-${++count}`;
      history.pushState({ ...(history.state as GuardedState), sarvikBackGuard: guardId }, '');
    } else if (guardId !== undefined) {
      guardId = undefined;
      settling = setTimeout(() => {
        endSettling();
        plan();
      }, SETTLE_MS);
      history.back();
    }
  };
  const onPop = () => {
    const top = idOnTop();
    if (settling !== undefined) {
      endSettling();
      plan();
    } else if (guardId !== undefined && top !== guardId) {
      guardId = undefined;
      // What closes is gone before the router draws the step back.
      flushSync(runBackGuards);
      plan();
    } else if (top !== undefined && buried.delete(top)) {
      history.back();
    }
  };

  const stopFollowing = subscribeBackGuards(plan);
  window.addEventListener('popstate', onPop);
  return () => {
    stopFollowing();
    window.removeEventListener('popstate', onPop);
    clearTimeout(planned);
    endSettling();
  };
}
