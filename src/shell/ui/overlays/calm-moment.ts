import { every, steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';

const CALM_MS = 5_000;
const TICK_MS = 1_000;
const SIGNS = ['keydown', 'pointerdown', 'wheel'] as const;

/** What was asked last may still be on its way to the screen. */
let lastAskedMs = -Infinity;

/**
 * Calls `then` once the person has paused, with nothing half written, no dialog or menu open, and not while a community's
 * threshold has questions of its own: one that fills the page must not cut in. Of several each gets a moment of its own.
 */
export function atCalmMoment(then: () => void): Release {
  let lastMs = steadyMs();
  const note = () => {
    lastMs = steadyMs();
  };
  const stopLooking = every(TICK_MS, () => {
    if (document.hidden || steadyMs() - Math.max(lastMs, lastAskedMs) < CALM_MS || isWriting() || isChoosing()) return;
    end();
    lastAskedMs = steadyMs();
    then();
  });
  const end = () => {
    stopLooking();
    for (const sign of SIGNS) window.removeEventListener(sign, note, true);
  };
  for (const sign of SIGNS) window.addEventListener(sign, note, { capture: true, passive: true });
  return end;
}

/** What waits in a chat's text box counts too, with its files, wherever the person is looking. */
const UNSENT = '.composer-box li, .composer-box [data-instead-of-text]';

function isWriting(): boolean {
  const texts = document.querySelectorAll<HTMLTextAreaElement>('.composer-box textarea');
  if (Array.from(texts).some(({ value }) => value.trim() !== '') || document.querySelector(UNSENT)) return true;
  const field = document.activeElement;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.value !== '';
  return field instanceof HTMLElement && field.isContentEditable && field.textContent !== '';
}

const isChoosing = () =>
  document.querySelector('[role=dialog], [role=alertdialog], [role=menu], [data-threshold]') !== null;
