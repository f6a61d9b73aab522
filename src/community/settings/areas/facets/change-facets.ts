import { nowMs } from '#src/core/clock.ts';
import { deliverEvent } from '#src/core/publish/deliver-event.ts';
import { enqueueOutbox } from '#src/core/publish/outbox.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { PLANE_SCOPES } from '#src/core/names/wire-scopes.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { APP_DATA, currentAppDataStreamKey } from '#src/community/protocol/app-data/app-data-streams.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { openStreamRumor } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { APP_DATA_KIND } from '#src/community/protocol/kinds.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { wrapGuestbookRumor } from '#src/community/sync/control/wrap-guestbook-rumor.ts';
import { loadPlaneRumors } from '#src/community/sync/store/plane-rumors.ts';
import { ingestPlaneRumors } from '#src/community/sync/store/store-rumors.ts';
import { latestFacetEntries, planFacetEntries, statedFacets } from './facet-entries.ts';
import { applyFacetChange, type FacetChange } from './member-facets.ts';

const TIMEOUT_MS = 15_000;

interface FacetAccess {
  readonly community: Community;
  readonly pool: RelayPool;
  readonly user: SignedInUser;
}

/**
 * Publishes changes to a member's own choices. Rejects if they aren't signed. Unreachable relays receive them later.
 */
export function changeFacets({ community, pool, user }: FacetAccess, change: FacetChange): Promise<void> {
  const { idHex, relays } = community;
  return runSerialByKey(`facets ${idHex}`, async () => {
    const stored = (await loadPlaneRumors(idHex, 'appData')).filter(({ author }) => author === user.pubkey);
    const latest = latestFacetEntries(stored, idHex);
    const current = statedFacets(latest);
    const drafts = planFacetEntries(idHex, latest, current, applyFacetChange(change, current));
    if (drafts.length === 0) return;

    const streamKey = currentAppDataStreamKey(community, APP_DATA.facets);
    registerStreamAuthKeys([streamKey], relays);
    await relayTimeSettled();
    // Another device's clock may be slightly ahead.
    const firstMs = latest.reduce((after, { ms }) => Math.max(after, ms + 1), nowMs());
    const wraps = await Promise.all(
      drafts.map(({ content, name }, index) => {
        const { pubkey, signer } = user;
        const tags = [['d', name]];
        const text = JSON.stringify(content);
        const rumor = buildStreamRumor({ kind: APP_DATA_KIND, content: text, tags, pubkey, ms: firstMs + index });
        return wrapGuestbookRumor(rumor, streamKey, signer);
      }),
    );
    // If the outbox fails, the delivery below is still attempted.
    for (const wrap of wraps) await enqueueOutbox(wrap, undefined, relays).catch(() => {});
    const opened = wraps.map((wrap) => openStreamRumor(wrap, streamKey));
    await ingestPlaneRumors(idHex, opened, 'appData');
    announceWireScopes([PLANE_SCOPES.appData(idHex)]);
    // Not awaited, because slow relays get it later.
    for (const wrap of wraps) void deliverEvent(pool, wrap, { relays }, TIMEOUT_MS);
  });
}
