import { every, steadyMs } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';

const CALM_MS = 5_000;
const TICK_MS = 1_000;
const SIGNS = ['keydown', 'pointerdown', 'wheel'] as const;

/** When a prompt was last shown. It may still be loading. */
let lastAskedMs = -Infinity;

/**
 * Calls `then` once the user has been inactive for a moment, with no unsent text, no open dialog or menu, and no
 * community entry screen. For full-page prompts that must not interrupt. Several prompts are spaced apart.
 */
export function atCalmMoment(then: () => void): Release {
  let lastMs = steadyMs();
  const note = () => {
    lastMs = steadyMs();
  };
  const stopChecking = every(TICK_MS, () => {
    if (document.hidden || steadyMs() - Math.max(lastMs, lastAskedMs) < CALM_MS || isWriting() || isChoosing()) return;
    end();
    lastAskedMs = steadyMs();
    then();
  });
  const end = () => {
    stopChecking();
    for (const sign of SIGNS) window.removeEventListener(sign, note, true);
  };
  for (const sign of SIGNS) window.addEventListener(sign, note, { capture: true, passive: true });
  return end;
}

/** Unsent text and files in a chat's composer count, even if the focus is elsewhere. */
const UNSENT = '.composer-box li, .composer-box [data-instead-of-text]';

function isWriting(): boolean {
  const texts = document.querySelectorAll<HTMLTextAreaElement>('.composer-box textarea');
  if (Array.from(texts).some(({ value }) => value.trim() !== '') || document.querySelector(UNSENT)) return true;
  const field = document.activeElement;
  // The page doesn't see what the user does in a mini-app.
  if (field instanceof HTMLIFrameElement) return true;
  if (field instanceof HTMLInputElement || field instanceof HTMLTextAreaElement) return field.value !== '';
  return field instanceof HTMLElement && field.isContentEditable && field.textContent !== '';
}

const isChoosing = () =>
  document.querySelector('[role=dialog], [role=alertdialog], [role=menu], [data-threshold]') !== null;
