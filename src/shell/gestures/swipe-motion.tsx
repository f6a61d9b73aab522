// On phones a page covers its list: a swipe to the right uncovers the list, a swipe back or a choice covers it again.
// While a finger drags, the two layers are moved directly; React draws again only when the pane has settled.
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

/** How long the pane's own state waits for its page to agree. */
const OPTIMISTIC_MS = 1_000;
const ENTRY_MS = 600;
/** After the last movement. Layers of their own move without being painted, but take memory. */
const KEEP_LAYERS_MS = 200;
const REPORT_MS = 80;
/** The styles of the layers while a page slides in. */
const ENTERING = 'data-entering';
/** What is set on the layers directly. */
const MOVED = ['transition', 'will-change', 'transform', 'visibility'];

interface SwipeMotionProps extends Required<Omit<SwipeRailPaneProps, 'underlay' | 'children'>> {
  /** The two layers: the list, and the page over it. */
  readonly below: RefObject<HTMLElement | null>;
  readonly pane: RefObject<HTMLElement | null>;
  /** True until the page is drawn for the first time. */
  readonly isOpening: RefObject<boolean>;
  /** What the person did last, until the page has followed. */
  readonly own: boolean | undefined;
  readonly setOwn: (own: boolean | undefined) => void;
  /** A finger begins to move the page aside. */
  readonly onUncover: () => void;
}

/** Moves the layers for as long as one lies over the other. */
export function SwipeMotion(props: SwipeMotionProps): null {
  const { below: belowRef, pane: paneRef, isOpening, open, own, setOwn, onReveal, onClose, canClose } = props;
  /** How long the next change takes; 0 for one that comes from outside. */
  const transitionMs = useRef(0);
  const endReport = useRef<Release>(undefined);
  const endDrags = useRef<() => void>(undefined);
  const dropLayers = useRef<ReturnType<typeof setTimeout>>(undefined);
  const revealed = own ?? open;
  const leavesApp = useSetting('androidBackLeavesApp');

  const change = (next: boolean, settle = DEFAULT_SETTLE_MS) => {
    transitionMs.current = settle;
    setOwn(next);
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
      // Its shadow would still fall on the list.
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
      setOwn(undefined);
    });
    return () => {
      reveal.release();
      cover.release();
      window.removeEventListener('resize', onResize);
      stopAppState();
    };
  }, [belowRef, paneRef, setOwn]);

  useLayoutEffect(() => {
    const layers = [belowRef.current, paneRef.current];
    // The first page of the program takes the place of a picture of itself.
    const slidesIn = isOpening.current && !open && isBootSettled() && !wasRecentDeepLink();
    const endEntry = () => layers.forEach((layer) => layer?.removeAttribute(ENTERING));
    if (slidesIn) layers.forEach((layer) => layer?.setAttribute(ENTERING, ''));
    const timer = slidesIn ? setTimeout(endEntry, ENTRY_MS) : undefined;
    return () => {
      clearTimeout(timer);
      endEntry();
      clearTimeout(dropLayers.current);
      // From now on they stand side by side.
      for (const property of MOVED) layers.forEach((layer) => layer?.style.removeProperty(property));
    };
    // oxlint-disable-next-line react/exhaustive-deps -- only when it begins
  }, []);

  // An outside change shows at once; an own one with the speed that the finger left.
  useLayoutEffect(() => {
    if (transitionMs.current === 0) endDrags.current?.();
    settle(transitionMs.current);
    transitionMs.current = 0;
  }, [revealed]);

  useEffect(() => {
    if (own === undefined || own === open) return undefined;
    const timer = setTimeout(() => {
      transitionMs.current = DEFAULT_SETTLE_MS;
      setOwn(undefined);
    }, OPTIMISTIC_MS);
    return () => clearTimeout(timer);
  }, [own, open, setOwn]);

  useEffect(
    () => () => {
      endReport.current?.();
      setOwn(undefined);
    },
    [setOwn],
  );

  useAndroidBack(() => {
    if (!revealed) change(true);
    else if (!leavesApp && canClose) change(false);
    else minimizeApp();
    return true;
  });
  return null;
}

/** Not that of the window, which in some browsers shrinks while somebody has zoomed in. */
const viewWidth = (): number => document.documentElement.clientWidth || 1;

/** The transition has begun by then, so that the page's own drawing doesn't hold it up. */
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
