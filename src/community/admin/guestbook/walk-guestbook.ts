import { sleep } from '#src/core/clock.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { readGuestbookPlane } from '#src/community/sync/control/planes/read-planes.ts';
import { setPlaneMark } from './plane-marks.ts';
import { isGuestbookWalked } from './use-guestbook-walked.ts';

/** Longer than relays need; one that is gone holds nobody up for more. */
const PATIENCE_MS = 30_000;

/** For somebody who waits: by itself the program asks for the guestbook when it has nothing better to do. */
export async function walkGuestbook(pool: Pick<RelayPool, 'relay'>, community: Community): Promise<boolean> {
  if (isGuestbookWalked(community)) return true;
  const onWalked = () => setPlaneMark(community, 'walked');
  await Promise.race([readGuestbookPlane(pool, community, { onWalked }), sleep(PATIENCE_MS)]);
  return isGuestbookWalked(community);
}
