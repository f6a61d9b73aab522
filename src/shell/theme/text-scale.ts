'use no memo';

// Every page needs the current text size, but only the settings need to change it (font-scale.ts).
import { useSyncExternalStore } from 'react';
import { Listeners } from '#src/core/listeners.ts';

export const textScaleChanges = new Listeners();

const subscribe = (listener: () => void) => textScaleChanges.subscribe(listener);
const read = (): number => Number(document.documentElement.style.getPropertyValue('--font-scale')) || 1;

/** The text size relative to normal. */
export const useTextScale = (): number => useSyncExternalStore(subscribe, read);
