// On phones a page covers its list. A swipe to the right uncovers the list; a swipe back or choosing an item covers it
// again. While dragging, the layers are moved directly; React only renders when the pane has settled.
import { useEffect, useEffectEvent, useLayoutEffect, useRef, type RefObject } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { minimizeApp } from '#src/core/native/minimize-app.ts';
import { onAppStateChange } from '#src/core/sync/app-state.ts';
import { isBootSettled } from '#src/core/sync/boot-settled.ts';
import { wasRecentDeepLink } from '../routes/deep-link-moment.ts';
import { useAndroidBack } from './back-stack.ts';
import { watchSwipe } from './swipe-gesture.ts';
import { DEFAULT_SETTLE_MS, settleMs, UNDERLAY_SHIFT } from './swipe-rules.ts';
import type { SwipeRailPaneProps } from './swipe-rail-pane.tsx';

/** How long the pane keeps its own state while waiting for the page to follow. */
const OPTIMISTIC_MS = 1_000;
const ENTRY_MS = 600;
/**
 * How long the elements keep their compositing layers after the last movement. Layers move without repainting but use
 * memory.
 */
const KEEP_LAYERS_MS = 200;
const REPORT_MS = 80;
/** Set on the layers while a page slides in, for the style sheet. */
const ENTERING = 'data-entering';
/** The properties that are set directly on the layers. */
const MOVED = ['transition', 'will-change', 'transform', 'visibility'];

interface SwipeMotionProps extends Required<Omit<SwipeRailPaneProps, 'underlay' | 'children'>> {
  /** The list, and the page above it. */
  readonly below: RefObject<HTMLElement | null>;
  readonly pane: RefObject<HTMLElement | null>;
  /** True until the page has rendered for the first time. */
  readonly isOpening: RefObject<boolean>;
  /** The user's last action, until the page has followed it. */
  readonly userChoice: boolean | undefined;
  readonly setUserChoice: (choice: boolean | undefined) => void;
  /** Called when a finger starts to move the page aside. */
  readonly onUncover: () => void;
}

/** Moves the layers while one covers the other. */
export function SwipeMotion(props: SwipeMotionProps): null {
  const {
    below: belowRef,
    pane: paneRef,
    isOpening,
    open,
    userChoice,
    setUserChoice,
    onReveal,
    onClose,
    canClose,
  } = props;
  /** The duration of the next transition; 0 for changes from outside. */
  const transitionMs = useRef(0);
  const endReport = useRef<Release>(undefined);
  const endDrags = useRef<() => void>(undefined);
  const dropLayers = useRef<ReturnType<typeof setTimeout>>(undefined);
  const revealed = userChoice ?? open;
  const leavesApp = useSetting('androidBackLeavesApp');

  const change = (next: boolean, settle = DEFAULT_SETTLE_MS) => {
    transitionMs.current = settle;
    setUserChoice(next);
    endReport.current?.();
    endReport.current = afterTwoFrames(next ? onReveal : onClose);
  };

  const place = useEffectEvent((x: number, ms: number) => {
    const pane = paneRef.current;
    const below = belowRef.current;
    if (!pane || !below) return;
    const transition = ms > 0 ? `transform ${ms}ms var(--ease-settle), visibility ${ms}ms` : 'none';
    const shift = (1 - x / viewWidth()) * UNDERLAY_SHIFT * 100;
    Object.assign(pane.style, {
      transition,
      willChange: 'transform',
      transform: x > 0 ? `translateX(${x}px)` : 'none',
      // Hidden because its shadow would still be visible on the list.
      visibility: x < viewWidth() ? 'visible' : 'hidden',
    });
    Object.assign(below.style, {
      transition,
      willChange: 'transform',
      transform: shift > 0 ? `translateX(-${shift}%)` : 'none',
      visibility: x > 0 ? 'visible' : 'hidden',
    });
    clearTimeout(dropLayers.current);
    dropLayers.current = setTimeout(() => {
      for (const { style } of [pane, below]) style.willChange = 'auto';
    }, ms + KEEP_LAYERS_MS);
  });
  const settle = useEffectEvent((ms: number) => place(revealed ? viewWidth() : 0, ms));
  const onOpenRelease = useEffectEvent((x: number, velocity: number, committed: boolean) => {
    const target = committed ? viewWidth() : 0;
    const ms = settleMs(Math.abs(target - x), viewWidth(), committed ? velocity : -velocity);
    if (committed) change(true, ms);
    else place(0, ms);
  });
  const onCloseRelease = useEffectEvent((x: number, velocity: number, committed: boolean) => {
    const target = committed ? 0 : viewWidth();
    const ms = settleMs(Math.abs(target - x), viewWidth(), committed ? velocity : -velocity);
    if (committed) change(false, ms);
    else place(target, ms);
  });
  const uncover = useEffectEvent(props.onUncover);
  const mayReveal = useEffectEvent(() => !revealed);
  const mayCover = useEffectEvent(() => revealed && canClose);

  useEffect(() => {
    const pane = paneRef.current;
    const below = belowRef.current;
    if (!pane || !below) return undefined;
    let x = 0;
    const reveal = watchSwipe(pane, {
      direction: 'open',
      isEnabled: () => mayReveal(),
      onDragMove: (distance) => {
        uncover();
        place((x = distance), 0);
      },
      onRelease: (velocity, committed) => onOpenRelease(x, velocity, committed),
      onCancel: () => settle(DEFAULT_SETTLE_MS),
    });
    const cover = watchSwipe(below, {
      direction: 'close',
      isEnabled: () => mayCover(),
      onDragMove: (distance) => place((x = viewWidth() - distance), 0),
      onRelease: (velocity, committed) => onCloseRelease(x, velocity, committed),
      onCancel: () => settle(DEFAULT_SETTLE_MS),
    });
    endDrags.current = () => {
      reveal.cancel();
      cover.cancel();
    };
    const onResize = () => settle(0);
    window.addEventListener('resize', onResize);
    const stopAppState = onAppStateChange((isActive) => {
      if (!isActive) return;
      endDrags.current?.();
      setUserChoice(undefined);
    });
    return () => {
      reveal.release();
      cover.release();
      window.removeEventListener('resize', onResize);
      stopAppState();
    };
  }, [belowRef, paneRef, setUserChoice]);

  useLayoutEffect(() => {
    const layers = [belowRef.current, paneRef.current];
    // The first page after the start replaces a snapshot of itself, so it doesn't slide in.
    const slidesIn = isOpening.current && !open && isBootSettled() && !wasRecentDeepLink();
    const endEntry = () => layers.forEach((layer) => layer?.removeAttribute(ENTERING));
    if (slidesIn) layers.forEach((layer) => layer?.setAttribute(ENTERING, ''));
    const timer = slidesIn ? setTimeout(endEntry, ENTRY_MS) : undefined;
    return () => {
      clearTimeout(timer);
      endEntry();
      clearTimeout(dropLayers.current);
      // From now on, both are side by side.
      for (const property of MOVED) layers.forEach((layer) => layer?.style.removeProperty(property));
    };
    // oxlint-disable-next-line react/exhaustive-deps -- only when it begins
  }, []);

  // Changes from outside apply immediately; the user's own continue with the speed of the finger.
  useLayoutEffect(() => {
    if (transitionMs.current === 0) endDrags.current?.();
    settle(transitionMs.current);
    transitionMs.current = 0;
  }, [revealed]);

  useEffect(() => {
    if (userChoice === undefined || userChoice === open) return undefined;
    const timer = setTimeout(() => {
      transitionMs.current = DEFAULT_SETTLE_MS;
      setUserChoice(undefined);
    }, OPTIMISTIC_MS);
    return () => clearTimeout(timer);
  }, [userChoice, open, setUserChoice]);

  useEffect(
    () => () => {
      endReport.current?.();
      setUserChoice(undefined);
    },
    [setUserChoice],
  );

  useAndroidBack(() => {
    if (!revealed) change(true);
    else if (!leavesApp && canClose) change(false);
    else minimizeApp();
    return true;
  });
  return null;
}

/** Not `innerWidth`, which shrinks in some browsers when the user zooms in. */
const viewWidth = (): number => document.documentElement.clientWidth || 1;

/** Waits until the transition has started, so that rendering the page doesn't delay it. */
function afterTwoFrames(action: () => void): Release {
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(run);
  });
  const timer = setTimeout(run, REPORT_MS);
  function stop() {
    cancelAnimationFrame(frame);
    clearTimeout(timer);
  }
  function run() {
    stop();
    action();
  }
  return stop;
}
