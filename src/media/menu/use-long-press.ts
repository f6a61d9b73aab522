'use no memo';

import { useEffect, useEffectEvent, useState, type MouseEvent, type PointerEvent } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { holdTimeout } from '#src/shell/gestures/hold-timeout.ts';
import { swallowClick } from '#src/shell/gestures/swallow-click.ts';

const LONG_PRESS_MS = 400;
const SLOP_PX = 16;
const INTERACTIVE = "button, a, input, textarea, select, [role='button'], [role='menuitem']";

export interface LongPressOptions {
  /** Also reacts to touches on buttons and links. */
  readonly allowInteractive?: boolean;
}

/** Event handlers for an element that reacts to a long touch. Mice and pens have other ways. */
export function useLongPress(
  onLongPress: (() => void) | undefined,
  { allowInteractive = false }: LongPressOptions = {},
) {
  const onHeld = useEffectEvent(() => onLongPress?.());
  const [press] = useState(createLongPress);
  useEffect(() => {
    press.listen(() => onHeld());
    return press.end;
  }, [press]);
  return {
    onPointerDown(event: PointerEvent): void {
      const { currentTarget, target, pointerType } = event;
      if (pointerType !== 'touch' || !onLongPress || !(target instanceof Element)) return;
      if (!currentTarget.contains(target) || (!allowInteractive && target.closest(INTERACTIVE))) return;
      press.begin(event.nativeEvent);
    },
    onPointerUp: (event: PointerEvent) => press.release(event.nativeEvent),
    onPointerMove: (event: PointerEvent) => press.move(event.nativeEvent),
    onPointerCancel: () => press.letGo(),
    onContextMenu: (event: MouseEvent) => press.hasFired() && event.preventDefault(),
  };
}

type Point = Pick<globalThis.PointerEvent, 'clientX' | 'clientY' | 'timeStamp' | 'pointerId'>;

function createLongPress() {
  let held: { readonly start: Point; readonly end: Release } | undefined;
  /** Blocks the click that follows a long press. */
  let swallowing: AbortController | undefined;
  let onHeld: (() => void) | undefined;

  function letGo(): void {
    held?.end();
    held = undefined;
  }
  function fire(): void {
    letGo();
    swallowing = swallowClick();
    onHeld?.();
  }
  function move({ clientX, clientY }: Point): void {
    if (held && Math.hypot(clientX - held.start.clientX, clientY - held.start.clientY) > SLOP_PX) letGo();
  }
  /** If the page was blocked, the timer may not have run yet, but the press still counts. */
  function release({ timeStamp }: Point): void {
    if (held && timeStamp - held.start.timeStamp >= LONG_PRESS_MS) fire();
    else letGo();
  }

  return {
    letGo,
    move,
    release,
    listen: (listener: () => void) => void (onHeld = listener),
    hasFired: () => swallowing?.signal.aborted === false,
    end: (): void => {
      letGo();
      swallowing?.abort();
    },
    begin(start: Point): void {
      letGo();
      const cancelTimer = holdTimeout(fire, LONG_PRESS_MS);
      const stop = new AbortController();
      // The element gets no event when the finger leaves it.
      const follow = (type: 'pointermove' | 'pointerup' | 'pointercancel', react: (event: Point) => void) =>
        window.addEventListener(type, (event) => event.pointerId === start.pointerId && react(event), {
          capture: true,
          signal: stop.signal,
        });
      follow('pointermove', move);
      follow('pointerup', release);
      follow('pointercancel', letGo);
      held = {
        start,
        end: () => {
          cancelTimer();
          stop.abort();
        },
      };
    },
  };
}
