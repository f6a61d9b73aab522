// What is said of an older message has to be asked for, and in a busy group nobody can ask for each new one.
import { nowSeconds } from '#src/core/clock.ts';

const NEW_SECS = 30;

/** Whoever follows what is new begins this much earlier, so that nothing is missed of new messages. */
export const LOOK_BACK_SECS = 2 * NEW_SECS;

export const isNew = ({ created_at }: { readonly created_at: number }): boolean => created_at > nowSeconds() - NEW_SECS;
