import { useSyncExternalStore } from 'react';
import type { Community } from '#src/community/protocol/types.ts';
import { hasPlaneMark, subscribePlaneMarks } from './plane-marks.ts';

/** Whether the whole guestbook has been requested from the relays. Until then, missing entries may still arrive. */
export const isGuestbookWalked = (community: Community | undefined): boolean =>
  community !== undefined && hasPlaneMark(community, 'walked');

export const useGuestbookWalked = (community: Community | undefined): boolean =>
  useSyncExternalStore(subscribePlaneMarks, () => isGuestbookWalked(community));
