import type { RelayPool } from '#src/core/contracts/relay.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { ingestPlaneRumors } from '../../store/store-rumors.ts';
import { sortWraps } from './open-wraps.ts';
import { askForWraps, PAGE_WRAPS } from './walk-plane-pages.ts';

/**
 * On slow relays, the entries of a large community take up to this long to publish, and its member list follows them.
 */
const FOUNDING_SECS = 7_200;

/**
 * Guestbooks are read from the newest entry back, and any member can add thousands after the founder's list. To get the
 * list without reading all of them, this requests the time when the root was founded.
 */
export async function readPresentList(pool: Pick<RelayPool, 'relay'>, community: Community): Promise<void> {
  const { heldRoots, idHex, relays, rootEpoch } = community;
  const since = heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n)?.retiredAt;
  if (since === undefined) return;
  const streamKey = currentGuestbookStreamKey(community);
  const bounds = { since, until: since + FOUNDING_SECS, limit: PAGE_WRAPS };
  const filter = { kinds: [STREAM_WRAP_KIND], authors: [streamKey.pk], ...bounds };
  const read = async (relay: string) => {
    const { rows } = await sortWraps(await askForWraps(pool.relay(relay), [filter]), [streamKey]);
    await ingestPlaneRumors(idHex, rows, 'guestbook', { refounded: true });
  };
  await Promise.allSettled(relays.map(read));
}
