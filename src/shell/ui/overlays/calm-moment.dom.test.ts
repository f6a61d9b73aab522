import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { atCalmMoment } from './calm-moment.ts';

beforeAll(() => void vi.useFakeTimers());
afterAll(() => void vi.useRealTimers());

test('atCalmMoment waits until the text is sent, the dialog is closed and the user has paused', () => {
  const field = document.body.appendChild(document.createElement('textarea'));
  field.focus();
  field.value = 'Half a sen';
  const ask = vi.fn<() => void>();
  atCalmMoment(ask);
  vi.advanceTimersByTime(60_000);
  expect(ask).not.toHaveBeenCalled();

  field.value = '';
  const dialog = document.body.appendChild(document.createElement('div'));
  dialog.role = 'dialog';
  vi.advanceTimersByTime(60_000);
  expect(ask).not.toHaveBeenCalled();

  dialog.remove();
  field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  vi.advanceTimersByTime(3_000);
  expect(ask).not.toHaveBeenCalled();
  vi.advanceTimersByTime(60_000);
  expect(ask).toHaveBeenCalledTimes(1);
});

test.each([
  ['a text', '<textarea>Half a sen</textarea>'],
  ['an image', '<ul><li></li></ul><textarea></textarea>'],
])('atCalmMoment waits while an unfocused composer contains %s', (_, unsent) => {
  const box = document.body.appendChild(document.createElement('div'));
  box.className = 'composer-box';
  box.innerHTML = unsent;
  const ask = vi.fn<() => void>();
  atCalmMoment(ask);
  vi.advanceTimersByTime(60_000);
  expect(ask).not.toHaveBeenCalled();
  box.innerHTML = '<textarea></textarea>';
  vi.advanceTimersByTime(60_000);
  expect(ask).toHaveBeenCalledTimes(1);
  box.remove();
});

test('atCalmMoment waits while a mini-app has the focus', () => {
  const focus = vi.spyOn(document, 'activeElement', 'get').mockReturnValue(document.createElement('iframe'));
  const ask = vi.fn<() => void>();
  atCalmMoment(ask);
  vi.advanceTimersByTime(60_000);
  expect(ask).not.toHaveBeenCalled();
  focus.mockRestore();
  vi.advanceTimersByTime(60_000);
  expect(ask).toHaveBeenCalledTimes(1);
});

test('atCalmMoment leaves several seconds between two questions', () => {
  const asked: string[] = [];
  atCalmMoment(() => asked.push('areas'));
  vi.advanceTimersByTime(300);
  atCalmMoment(() => asked.push('notifications'));
  vi.advanceTimersByTime(9_000);
  expect(asked).toHaveLength(1);
  vi.advanceTimersByTime(10_000);
  expect(asked).toHaveLength(2);
});
