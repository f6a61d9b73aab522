import type { SendOnEnterPrefs } from '#src/core/config/app-config.ts';

/** By default, Enter sends with a physical keyboard and inserts a line break on touch screens. */
export const sendOnEnterFor = (prefs: SendOnEnterPrefs | undefined, isTouch: boolean): boolean =>
  (isTouch ? prefs?.touch : prefs?.desktop) ?? !isTouch;
