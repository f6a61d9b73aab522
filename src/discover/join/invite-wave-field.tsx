import { useEffect, useRef } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { isReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import { rowDepth, type WaveGrid, waveRow } from './wave-rows.ts';

const FRAME_MS = 1000 / 12;
const FADE = 'linear-gradient(transparent 30%, black 70%)';

/** Animated waves behind an invite, in the colour of the community. They fill their positioned parent. */
export function InviteWaveField({ hue }: { readonly hue: number }) {
  const field = useRef<HTMLDivElement>(null);
  useEffect(() => (field.current ? runWaves(field.current, hue) : undefined), [hue]);
  return (
    <div
      ref={field}
      aria-hidden
      className="pointer-events-none absolute inset-0 overflow-hidden font-mono text-sm leading-none whitespace-pre select-none"
      style={{ maskImage: FADE }}
    />
  );
}

interface Line {
  readonly water: HTMLElement;
  readonly crests: HTMLElement;
}

/** Renders whole rows of text, which is much cheaper than single characters. */
function runWaves(field: HTMLElement, hue: number): Release {
  const startMs = performance.now();
  const isStill = isReducedMotion();
  let grid: WaveGrid = { columns: 0, rows: 0, aspect: 0.5 };
  let lines: Line[] = [];
  const draw = (seconds: number) => {
    for (const [row, { crests, water }] of lines.entries()) {
      const texts = waveRow(grid, row, seconds);
      water.textContent = texts.water;
      crests.textContent = texts.crests;
    }
  };
  const measure = () => {
    const next = gridOf(field);
    if (next.columns !== grid.columns || next.rows !== grid.rows) lines = buildLines(field, next.rows, hue);
    grid = next;
    if (isStill) draw(0);
  };

  let frame = 0;
  let lastMs = -Infinity;
  const animate = (nowMs: number) => {
    frame = requestAnimationFrame(animate);
    if (nowMs - lastMs < FRAME_MS) return;
    lastMs = nowMs;
    draw((nowMs - startMs) / 1000);
  };
  const observer = new ResizeObserver(measure);
  observer.observe(field);
  let isCancelled = false;
  void document.fonts.ready.then(() => isCancelled || measure());
  if (!isStill) frame = requestAnimationFrame(animate);
  return () => {
    isCancelled = true;
    cancelAnimationFrame(frame);
    observer.disconnect();
    field.replaceChildren();
  };
}

function gridOf(field: HTMLElement): WaveGrid {
  const probe = document.createElement('span');
  probe.textContent = '0';
  probe.style.cssText = 'position:absolute;visibility:hidden';
  field.append(probe);
  const { height, width } = probe.getBoundingClientRect();
  probe.remove();
  const [cellWidth, cellHeight] = [width || 8, height || 14];
  return {
    columns: Math.max(8, Math.ceil(field.clientWidth / cellWidth) + 2),
    rows: Math.max(4, Math.ceil(field.clientHeight / cellHeight)),
    aspect: cellWidth / cellHeight,
  };
}

function buildLines(field: HTMLElement, rows: number, hue: number): Line[] {
  const layers = [document.createElement('div'), document.createElement('div')] as const;
  for (const layer of layers) layer.className = 'absolute inset-0';
  field.replaceChildren(...layers);
  return Array.from({ length: rows }, (_, row) => {
    const depth = rowDepth(row, rows);
    const line = { water: document.createElement('div'), crests: document.createElement('div') };
    line.water.style.color = `hsl(${hue} 70% 62% / ${(0.05 + 0.24 * depth).toFixed(3)})`;
    line.crests.style.color = `hsl(var(--accent2) / ${(0.04 + 0.3 * depth).toFixed(3)})`;
    for (const [index, element] of [line.water, line.crests].entries()) {
      element.style.height = '1em';
      layers[index]?.append(element);
    }
    return line;
  });
}
