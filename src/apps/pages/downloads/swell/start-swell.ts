import type { Release } from '#src/core/contracts/release.ts';
import { isReducedMotion } from '#src/shell/gestures/reduced-effects.ts';
import { firstSeaRow, seaDepth, seaMask, seaRow } from './sea.ts';

const FRAME_MS = 1000 / 14;
/** The fraction of the distance to the current scroll position that remains after 1/60 second. */
const SMOOTHING = 0.94;
/** By how many seconds scrolling one screen advances the waves. */
const SCROLL_SECONDS = 2.5;

/** Renders waves into the element, a few times per second and only while it is visible. */
export function startSwell(element: HTMLElement, scroller: HTMLElement): Release {
  const isStill = isReducedMotion();
  const sea = createSea(element);
  const progress = () =>
    scroller.clientHeight ? Math.min(1, Math.max(0, scroller.scrollTop / scroller.clientHeight)) : 0;

  let mask = '';
  const applyMask = () => {
    const next = seaMask(progress());
    if (next === mask) return;
    mask = next;
    element.style.setProperty('-webkit-mask-image', next);
    element.style.setProperty('mask-image', next);
  };

  let seconds = 0;
  // With reduced motion the sea is rendered in full, since scrolling only uncovers it.
  const draw = () => sea.draw(seconds, isStill ? 1 : progress());
  const measure = () => {
    if (sea.measure()) draw();
  };

  let isStopped = false;
  let isInSight = true;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let frame = 0;
  let maskFrame = 0;
  let startedMs: number | undefined;
  let drawnMs = 0;
  let place = progress();
  const next = () => {
    if (isStill || isStopped || timer || frame || document.hidden || !isInSight) return;
    timer = setTimeout(() => {
      timer = undefined;
      frame = requestAnimationFrame(move);
    }, FRAME_MS);
  };
  const move = (nowMs: number) => {
    frame = 0;
    startedMs ??= nowMs;
    const left = SMOOTHING ** ((nowMs - (drawnMs || nowMs)) / (1000 / 60));
    place += (progress() - place) * (1 - left);
    drawnMs = nowMs;
    seconds = (nowMs - startedMs) / 1000 + SCROLL_SECONDS * place;
    applyMask();
    draw();
    next();
  };
  // The mask follows the scroll position immediately, between the slower frames of the waves.
  const onScroll = () => {
    if (isStill) applyMask();
    else
      maskFrame ||= requestAnimationFrame(() => {
        maskFrame = 0;
        applyMask();
      });
  };

  const sizes = new ResizeObserver(measure);
  const sight = new IntersectionObserver((entries) => {
    isInSight = entries.at(-1)?.isIntersecting ?? true;
    next();
  });
  sizes.observe(element);
  sight.observe(element);
  void document.fonts.ready.then(() => !isStopped && measure());
  scroller.addEventListener('scroll', onScroll, { passive: true });
  document.addEventListener('visibilitychange', next);
  applyMask();
  measure();
  next();
  return () => {
    isStopped = true;
    clearTimeout(timer);
    cancelAnimationFrame(frame);
    cancelAnimationFrame(maskFrame);
    sizes.disconnect();
    sight.disconnect();
    scroller.removeEventListener('scroll', onScroll);
    document.removeEventListener('visibilitychange', next);
    element.replaceChildren();
  };
}

/** Two layers of rows: the waves, and the foam on them. */
function createSea(element: HTMLElement) {
  const [water, foam, probe] = [addLayer(element), addLayer(element), document.createElement('span')];
  probe.textContent = '0';
  probe.style.cssText = 'position: absolute; visibility: hidden';
  element.append(probe);
  let columns = 0;
  let rows = 0;
  return {
    /** Returns whether the number of rows or columns has changed. */
    measure(): boolean {
      const letter = probe.getBoundingClientRect();
      const nextColumns = Math.max(8, Math.ceil(element.clientWidth / (letter.width || 8)) + 2);
      const nextRows = Math.max(4, Math.ceil(element.clientHeight / (letter.height || 14)));
      if (nextColumns === columns && nextRows === rows) return false;
      [columns, rows] = [nextColumns, nextRows];
      water.replaceChildren(...makeRows(rows, (depth) => `--accent2) / ${(0.07 + 0.3 * depth).toFixed(3)}`));
      foam.replaceChildren(...makeRows(rows, (depth) => `--primary) / ${(0.05 + 0.4 * depth).toFixed(3)}`));
      return true;
    },
    draw(seconds: number, progress: number): void {
      for (let row = firstSeaRow(progress, rows); row < rows; row++) {
        const texts = seaRow(row, rows, columns, seconds);
        water.children[row]!.textContent = texts.water;
        foam.children[row]!.textContent = texts.foam;
      }
    },
  };
}

function addLayer(element: HTMLElement): HTMLElement {
  const layer = document.createElement('div');
  layer.style.cssText = 'position: absolute; inset: 0';
  element.append(layer);
  return layer;
}

const makeRows = (count: number, colorAt: (depth: number) => string): HTMLElement[] =>
  Array.from({ length: count }, (_, row) => {
    const line = document.createElement('div');
    line.style.cssText = `height: 1em; color: hsl(var(${colorAt(seaDepth(row, count))})`;
    return line;
  });
