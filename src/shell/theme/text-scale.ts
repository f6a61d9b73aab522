'use no memo';

// The page always needs to know how large its text is, and the settings alone how to change it (font-scale.ts).
import { useSyncExternalStore } from 'react';
import { Listeners } from '#src/core/listeners.ts';

export const textScaleChanges = new Listeners();

const subscribe = (listener: () => void) => textScaleChanges.subscribe(listener);
const read = (): number => Number(document.documentElement.style.getPropertyValue('--font-scale')) || 1;

/** How many times as large as usual the text is. */
export const useTextScale = (): number => useSyncExternalStore(subscribe, read);
