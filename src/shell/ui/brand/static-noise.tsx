import { useEffect, useRef } from 'react';
import { useReducedMotion } from '../../gestures/reduced-effects.ts';
import { createNoiseField, seedHash } from './noise-field.ts';

const CELL_PX = 5;
const FRAMES = 24;
const REEL_CSS = '@keyframes ostrel-static-reel { to { transform: translateY(-100%) } }';

export interface StaticNoiseProps {
  /** The opacity, from 0 to 1. */
  readonly level: number;
  readonly seed: string;
  /** A band flashes across the screen whenever this text changes. */
  readonly signal: string;
}

/** Animated noise behind a full-screen process. Fills its positioned parent. */
export function StaticNoise({ level, seed, signal }: StaticNoiseProps) {
  const canvas = useRef<HTMLCanvasElement>(null);
  const still = useReducedMotion();
  useEffect(() => {
    const element = canvas.current;
    const box = element?.parentElement;
    if (!element || !box) return undefined;
    const observer = new ResizeObserver(() => drawReel(element, box, seed));
    observer.observe(box);
    return () => observer.disconnect();
  }, [seed, still]);
  if (still) return null;
  return (
    <div
      aria-hidden
      className="pointer-events-none absolute inset-0 overflow-hidden transition-opacity duration-700"
      style={{ opacity: level > 0 ? 0.15 + 0.35 * level : 0 }}
    >
      <style>{REEL_CSS}</style>
      <canvas
        ref={canvas}
        className="absolute inset-x-0 top-0 w-full [image-rendering:pixelated]"
        style={{ height: `${FRAMES * 100}%`, animation: `ostrel-static-reel 2s steps(${FRAMES}) infinite` }}
      />
      <ScanBand signal={signal} />
    </div>
  );
}

/** All frames are stacked in one canvas that moves past, so that nothing is painted during the animation. */
function drawReel(canvas: HTMLCanvasElement, box: HTMLElement, seed: string): void {
  const context = canvas.getContext('2d');
  if (!context) return;
  const width = Math.max(1, Math.ceil(box.clientWidth / CELL_PX));
  const height = Math.max(1, Math.ceil(box.clientHeight / CELL_PX));
  canvas.width = width;
  canvas.height = height * FRAMES;
  const nextPicture = createNoiseField(width, height, seed);
  for (let frame = 0; frame < FRAMES; frame++) {
    context.putImageData(new ImageData(nextPicture(), width, height), 0, frame * height);
  }
}

function ScanBand({ signal }: { readonly signal: string }) {
  const band = useRef<HTMLDivElement>(null);
  useEffect(() => {
    band.current?.animate([{ opacity: 0.8 }, { opacity: 0 }], { duration: 300, easing: 'ease-out' });
  }, [signal]);
  return (
    <div
      ref={band}
      className="absolute inset-x-0 h-0.5 bg-linear-to-r from-transparent via-primary/60 to-transparent opacity-0"
      style={{ top: `${5 + (seedHash(signal) % 900) / 10}%` }}
    />
  );
}
