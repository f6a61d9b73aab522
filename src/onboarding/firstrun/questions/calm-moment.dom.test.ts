import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { atCalmMoment } from './calm-moment.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

test('a question waits until a text is sent, the dialog is closed and the person has paused', () => {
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
