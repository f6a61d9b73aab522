'use no memo';

import { useEffect, useEffectEvent, useRef, type CSSProperties } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { isWindowResting, onWindowRestingChange } from '#src/shell/gestures/window-resting.ts';
import type { DecodedAnimation } from './decoded-animation.ts';

export interface AnimatedImageCanvasProps {
  readonly animation: DecodedAnimation;
  readonly onShown?: ((canvas: HTMLCanvasElement) => void) | undefined;
  readonly alt?: string | undefined;
  readonly title?: string | undefined;
  readonly className?: string | undefined;
  readonly style?: CSSProperties | undefined;
}

/** Plays while it is visible. */
export function AnimatedImageCanvas({ animation, onShown, alt, ...props }: AnimatedImageCanvasProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const notify = useEffectEvent((element: HTMLCanvasElement) => onShown?.(element));
  useEffect(() => {
    if (!canvas.current) return undefined;
    notify(canvas.current);
    return playWhileSeen(animation, canvas.current);
  }, [animation]);
  return (
    <canvas
      ref={canvas}
      width={animation.width}
      height={animation.height}
      role={alt ? 'img' : undefined}
      aria-label={alt}
      {...props}
    />
  );
}

function playWhileSeen(animation: DecodedAnimation, canvas: HTMLCanvasElement): Release {
  const context = canvas.getContext('2d');
  let isSeen = false;
  let pause: Release | undefined;
  const adjust = () => {
    const shouldPlay = isSeen && !isWindowResting();
    if (shouldPlay === (pause !== undefined)) return;
    pause?.();
    pause = shouldPlay
      ? animation.watch((frame) => {
          context?.clearRect(0, 0, canvas.width, canvas.height);
          context?.drawImage(frame, 0, 0);
        })
      : undefined;
  };
  const observer = new IntersectionObserver((entries) => {
    isSeen = entries.at(-1)?.isIntersecting ?? false;
    adjust();
  });
  observer.observe(canvas);
  const stopListening = onWindowRestingChange(adjust);
  return () => {
    observer.disconnect();
    stopListening();
    pause?.();
  };
}
