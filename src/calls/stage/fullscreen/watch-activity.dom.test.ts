import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { FULLSCREEN_CONTROLS, watchActivity } from './watch-activity.ts';

let element: HTMLElement;
let isVisible = false;
let stop = () => {};

beforeEach(() => {
  vi.useFakeTimers();
  element = document.createElement('div');
  element.innerHTML = `<div ${FULLSCREEN_CONTROLS}></div>`;
  document.body.append(element);
  stop = watchActivity(element, (next) => (isVisible = next));
});
afterEach(() => {
  stop();
  element.remove();
  vi.useRealTimers();
});
const send = (type: string, target: EventTarget = element) => target.dispatchEvent(new Event(type, { bubbles: true }));

test('the fullscreen controls disappear three seconds after the last movement', () => {
  vi.advanceTimersByTime(2_900);
  send('pointermove');
  vi.advanceTimersByTime(2_900);
  expect(isVisible).toBe(true);
  vi.advanceTimersByTime(200);
  expect(isVisible).toBe(false);
  send('keydown', document);
  expect(isVisible).toBe(true);
});

test('the fullscreen controls stay visible while the pointer is down', () => {
  send('pointerdown');
  vi.advanceTimersByTime(10_000);
  expect(isVisible).toBe(true);
  send('pointerup', window);
  vi.advanceTimersByTime(3_000);
  expect(isVisible).toBe(false);
});

test('a tap that brings the fullscreen controls back presses none of them', () => {
  const onLeave = vi.fn<() => void>();
  const controls = element.firstElementChild!;
  controls.addEventListener('click', onLeave);
  const tap = () => {
    send('pointerdown');
    send('pointerup');
    controls.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  };
  vi.advanceTimersByTime(3_000);
  tap();
  expect([isVisible, onLeave.mock.calls.length]).toEqual([true, 0]);
  tap();
  expect(onLeave).toHaveBeenCalledOnce();
});

test('the fullscreen controls stay visible while a menu is open', () => {
  const menu = document.createElement('div');
  menu.role = 'menu';
  menu.dataset.state = 'open';
  element.append(menu);
  vi.advanceTimersByTime(10_000);
  expect(isVisible).toBe(true);
  menu.remove();
  vi.advanceTimersByTime(3_000);
  expect(isVisible).toBe(false);
});
