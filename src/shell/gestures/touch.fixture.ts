import type {} from '@vitest/browser-playwright'; // types `cdp`
import { vi } from 'vitest';
import { cdp } from 'vitest/browser';

export type Point = readonly [x: number, y: number];

/** Real touches, for which the browser also generates clicks. */
export async function touch(type: 'touchStart' | 'touchMove' | 'touchEnd', ...points: Point[]): Promise<void> {
  // The test's iframe is displayed at a smaller scale.
  const { left, top, width } = (window.frameElement as HTMLElement).getBoundingClientRect();
  const scale = width / window.innerWidth;
  const touchPoints = points.map(([x, y], id) => ({ x: left + x * scale, y: top + y * scale, id }));
  await cdp().send('Input.dispatchTouchEvent', { type, touchPoints });
}

/** Taps the middle of an element, or what covers it. */
export async function tap(element: Element): Promise<void> {
  const { height, left, top, width } = element.getBoundingClientRect();
  await touch('touchStart', [left + width / 2, top + height / 2]);
  // Finger taps take about this long, in which the page can render.
  await new Promise((resolve) => setTimeout(resolve, 80));
  await touch('touchEnd');
}

/**
 * Simulates a touch screen for scripts only; the styles stay those of a mouse. The browser's own touch emulation would
 * outlast the test file: even after it is turned off, the page has no mouse any more.
 */
export function useFinger(): void {
  const real = window.matchMedia.bind(window);
  vi.spyOn(window, 'matchMedia').mockImplementation((query) => real(query === '(pointer: coarse)' ? 'all' : query));
}
