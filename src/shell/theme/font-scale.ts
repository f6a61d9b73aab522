// The text size of the interface on this device, in per cent. The boot script `public/boot/theme.js` applies it to the
// first frame.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { FONT_SCALE_KEY } from '#src/core/names/storage-keys.ts';
import { textScaleChanges } from './text-scale.ts';

export const FONT_SCALE = { min: 80, max: 200, step: 5, normal: 100 } as const;

/** Read lazily. Without storage it lasts until the page closes. */
let scale: number | undefined;

const clampFontScale = (percent: number): number =>
  Math.min(FONT_SCALE.max, Math.max(FONT_SCALE.min, Math.round(percent)));

export function getFontScale(): number {
  const stored = () => clampFontScale(Number(readLocal(FONT_SCALE_KEY)) || FONT_SCALE.normal);
  return (scale ??= stored());
}

export function setFontScale(percent: number): void {
  const next = clampFontScale(percent);
  if (next === getFontScale()) return;
  scale = next;
  const isNormal = next === FONT_SCALE.normal;
  writeLocal(FONT_SCALE_KEY, isNormal ? null : String(next));
  document.documentElement.style.setProperty('--font-scale', isNormal ? '' : String(next / 100));
  textScaleChanges.notify();
}

export const subscribeFontScale = (listener: () => void): Release => textScaleChanges.subscribe(listener);

export const useFontScale = (): number => useSyncExternalStore(subscribeFontScale, getFontScale);
