import { useSyncExternalStore } from 'react';
import type { Community } from '#src/community/protocol/types.ts';
import { hasPlaneMark, subscribePlaneMarks } from './plane-marks.ts';

/** Whether the relays have been asked for the whole guestbook. Before that, an entry that is missing may still come. */
export const isGuestbookWalked = (community: Community | undefined): boolean =>
  community !== undefined && hasPlaneMark(community, 'walked');

export const useGuestbookWalked = (community: Community | undefined): boolean =>
  useSyncExternalStore(subscribePlaneMarks, () => isGuestbookWalked(community));
