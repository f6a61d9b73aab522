// Events that refer to an older message must be requested from the relay. For new messages that isn't done, because a
// busy group would cause too many requests; the live subscription brings theirs.
import { nowSeconds } from '#src/core/clock.ts';

const NEW_SECS = 30;

/** Live subscriptions start this much earlier, so that they miss nothing that refers to a new message. */
export const LOOK_BACK_SECS = 2 * NEW_SECS;

export const isNew = ({ created_at }: { readonly created_at: number }): boolean => created_at > nowSeconds() - NEW_SECS;
