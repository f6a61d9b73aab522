// Lists this account's entries in the current guestbook that are still in force: its membership, its kicks, time-outs
// and nicknames, and the snapshot of members if it founded the root.
import { nowSeconds } from '#src/core/clock.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { MAX_TIMEOUT_SECONDS } from '#src/community/protocol/guestbook/fold-timeouts.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import {
  GUESTBOOK_MEMBERSHIP_KIND,
  GUESTBOOK_SNAPSHOT_KIND,
  GUESTBOOK_TIMEOUT_KIND,
} from '#src/community/protocol/kinds.ts';
import type { PlainRumor } from '#src/community/protocol/types.ts';
import { fillGuestbookAddresses } from '../store/guestbook-addresses.ts';
import { loadPlaneRumors } from '../store/plane-rumors.ts';
import { type OwnRumor, ownRumorOf } from './own-rumor.ts';
import type { ListedRumors, RestoreContext } from './types.ts';

const MOST = 25;

export async function listOwnGuestbookEntries(context: RestoreContext): Promise<ListedRumors<OwnRumor>> {
  const { community, me } = context;
  const streamKey = currentGuestbookStreamKey(community);
  const written = (await loadPlaneRumors(community.idHex, 'guestbook')).filter(({ author }) => author === me);
  const here = (await fillGuestbookAddresses(community, written)).filter(({ streamPk }) => streamPk === streamKey.pk);
  const standing = entriesThatHold(here, nowSeconds());
  // If there are more, each check selects other ones.
  const some = standing.length > MOST ? standing.toSorted(() => Math.random() - 0.5).slice(0, MOST) : standing;
  const owed = await Promise.all(some.map((row) => ownRumorOf(context, row, streamKey)));
  return { owed, hasMore: some.length < standing.length };
}

/** Newest first. */
function entriesThatHold(own: readonly PlainRumor[], nowSecs: number): PlainRumor[] {
  const newest = new Map<string, PlainRumor>();
  for (const entry of own.toSorted((a, b) => b.ms - a.ms)) {
    const { kind, rumorId, tags } = entry;
    const about = kind === GUESTBOOK_SNAPSHOT_KIND ? rumorId : `${kind} ${tagValue(tags, 'p') ?? ''}`;
    if (!newest.has(about)) newest.set(about, entry);
  }
  return [...newest.values()].filter(
    ({ content, createdAt, kind }) =>
      !(kind === GUESTBOOK_MEMBERSHIP_KIND && content === 'leave') &&
      // Keeps expired and lifted time-outs as long as an earlier one could otherwise take effect again.
      !(kind === GUESTBOOK_TIMEOUT_KIND && createdAt + MAX_TIMEOUT_SECONDS <= nowSecs),
  );
}
