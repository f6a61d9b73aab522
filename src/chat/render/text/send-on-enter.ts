import type { SendOnEnterPrefs } from '#src/core/config/app-config.ts';

/** Unless a person chose otherwise, Enter sends with a keyboard and breaks the line on a touch screen. */
export const sendOnEnterFor = (prefs: SendOnEnterPrefs | undefined, isTouch: boolean): boolean =>
  (isTouch ? prefs?.touch : prefs?.desktop) ?? !isTouch;
