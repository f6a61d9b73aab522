// Reduces visual effects on this device: motion, animated images, blur and decoration. The boot script
// `public/boot/theme.js` sets the page's attributes for the first frame.
import { useSyncExternalStore } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { REDUCE_EFFECT_PART_KEYS, REDUCE_EFFECTS_KEY } from '#src/core/names/storage-keys.ts';
import { isWindowResting, onWindowRestingChange } from './window-resting.ts';

export type EffectPart = keyof typeof REDUCE_EFFECT_PART_KEYS;

/** For each part, whether it is reduced. */
export interface ReducedEffects extends Readonly<Record<EffectPart, boolean>> {
  readonly enabled: boolean;
  /** The system requests reduced motion. */
  readonly system: boolean;
}

const REDUCED_EFFECTS_KEYS: readonly string[] = [REDUCE_EFFECTS_KEY, ...Object.values(REDUCE_EFFECT_PART_KEYS)];

const SYSTEM_QUERY = '(prefers-reduced-motion: reduce)';

/** The user's choices, read lazily. Without storage they last until the page closes. */
let choices: Map<string, string | null> | undefined;
let snapshot: ReducedEffects | undefined;
const changes = new Listeners();

/** Returns the same object until something changes. */
function getReducedEffects(): ReducedEffects {
  const system = typeof matchMedia !== 'undefined' && matchMedia(SYSTEM_QUERY).matches;
  if (snapshot?.system !== system) snapshot = undefined;
  return (snapshot ??= planReducedEffects(system, readChoice));
}

export function planReducedEffects(system: boolean, choice: (key: string) => string | null): ReducedEffects {
  const enabled = system || choice(REDUCE_EFFECTS_KEY) === '1';
  const active = (part: EffectPart) => enabled && choice(REDUCE_EFFECT_PART_KEYS[part]) !== '0';
  return {
    enabled,
    system,
    motion: system || active('motion'),
    media: active('media'),
    blur: active('blur'),
    flair: active('flair'),
  };
}

export const setReduceEffects = (on: boolean): void => writeChoice(REDUCE_EFFECTS_KEY, on ? '1' : null);

export const setReduceEffectPart = (part: EffectPart, included: boolean): void =>
  writeChoice(REDUCE_EFFECT_PART_KEYS[part], included ? null : '0');

/** For canvases, scrolling and timers. Style sheets use the page's attributes instead. */
export const isReducedMotion = (): boolean => getReducedEffects().motion;
export const scrollBehaviorForMotion = (): ScrollBehavior => (isReducedMotion() ? 'auto' : 'smooth');

export const useReducedEffects = (): ReducedEffects =>
  useSyncExternalStore(subscribeReducedEffects, getReducedEffects, getReducedEffects);
export const useReducedMotion = (): boolean => useReducedEffects().motion;
export const useHideFlair = (): boolean => useReducedEffects().flair;
export const useStillMediaPreference = (): boolean => useReducedEffects().media;
export function useStillMedia(): boolean {
  const resting = useSyncExternalStore(onWindowRestingChange, isWindowResting, () => false);
  return useStillMediaPreference() || resting;
}

/** False only for formats that are never animated. */
export const mayBeAnimatedImage = (url: string | undefined): boolean =>
  !!url && !/\.(?:jpe?g|svg|bmp|ico)(?:[?#].*)?$/i.test(url);

/** Updates the page's attributes, which the style sheets use. */
export function watchReducedEffects(): Release {
  const apply = () => {
    const { blur, flair, motion } = getReducedEffects();
    document.documentElement.toggleAttribute('data-reduce-motion', motion);
    document.documentElement.toggleAttribute('data-reduce-blur', blur);
    document.documentElement.toggleAttribute('data-hide-flair', flair);
  };
  apply();
  return subscribeReducedEffects(apply);
}

function subscribeReducedEffects(listener: () => void): Release {
  const entry = () => listener();
  const system = matchMedia(SYSTEM_QUERY);
  const stopListening = changes.subscribe(entry);
  system.addEventListener('change', entry);
  return () => {
    stopListening();
    system.removeEventListener('change', entry);
  };
}

function readChoice(key: string): string | null {
  choices ??= new Map(REDUCED_EFFECTS_KEYS.map((each) => [each, readLocal(each)]));
  return choices.get(key) ?? null;
}

function writeChoice(key: string, value: string | null): void {
  if (readChoice(key) === value) return;
  choices?.set(key, value);
  writeLocal(key, value);
  snapshot = undefined;
  changes.notify();
}
