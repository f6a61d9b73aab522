import { nowMs } from '#src/core/clock.ts';
import type { Community, ControlState } from '#src/community/protocol/types.ts';
import { fillGuestbookAddresses } from '../store/guestbook-addresses.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { storeRevision } from '../store/store-revision.ts';
import { loadGuestbookExtras } from './load-guestbook-extras.ts';

/** The time-outs and nicknames of a community, from the stored guestbook. */
export const storedGuestbookExtras = (community: Community, state: ControlState) =>
  loadGuestbookExtras(
    community,
    state,
    {
      revision: storeRevision(community.idHex),
      loadRumors: async () => fillGuestbookAddresses(community, await loadPlaneRumors(community.idHex, 'guestbook')),
    },
    nowMs(),
  );
