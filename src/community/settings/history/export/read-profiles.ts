import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import { chunksOf } from '#src/core/chunks-of.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { parseAuthorEvent } from '#src/core/profiles/author-profile.ts';
import { distinctName } from '#src/core/profiles/distinct-name.ts';
import { unencryptedPictureUrl } from '#src/core/profiles/imeta.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';
import { getEventStore } from '#src/core/store/event-store.ts';
import type { ExportProfile } from './types.ts';
import { exportPictureUrl } from './page/safe-text.ts';

const PEOPLE_AT_ONCE = 100;
/** Silent relays are only awaited once and not for long, because most profiles are stored on the device. */
const PATIENCE_MS = 10_000;

/** The profiles in the order of the keys. Unknown users have an empty name. */
export async function readProfiles(
  nostr: Pick<RelayPool, 'query'>,
  pubkeys: readonly Pubkey[],
  signal: AbortSignal,
): Promise<ExportProfile[]> {
  const newest = new Map<string, Rumor>();
  const store = await getEventStore();
  let isAnswered = true;
  for (const authors of chunksOf(pubkeys, PEOPLE_AT_ONCE)) {
    signal.throwIfAborted();
    const filters = [{ kinds: [0], authors }];
    const limited = AbortSignal.any([signal, AbortSignal.timeout(PATIENCE_MS)]);
    const asked = isAnswered ? nostr.query(filters, { signal: limited }).catch(() => []) : [];
    const found = await Promise.all([store.query(filters), asked]);
    isAnswered &&= !limited.aborted;
    for (const event of found.flat()) {
      if ((newest.get(event.pubkey)?.created_at ?? -1) < event.created_at) newest.set(event.pubkey, event);
    }
  }
  signal.throwIfAborted();
  return pubkeys.map((pubkey) => profileOf(pubkey, isUserBlocked(pubkey) ? undefined : newest.get(pubkey)));
}

function profileOf(pubkey: Pubkey, event: Rumor | undefined): ExportProfile {
  const metadata = event && parseAuthorEvent(event).metadata;
  const name = visibleName(metadata?.name ?? '') || visibleName(metadata?.display_name ?? '');
  const picture = exportPictureUrl(event && unencryptedPictureUrl(event.tags, metadata));
  return { pubkey, name: name && distinctName(pubkey, name), ...(picture && { picture }) };
}
