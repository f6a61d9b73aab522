// Finds this account's missing wraps by the keys that own them.
import { chunksOf } from '#src/core/chunks-of.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { STANDING_WRAPS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { patientRelay } from '#src/core/relay/patient-relay.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import { keepSeal } from '../store/seal-cache.ts';
import { findOnNoRelay, type StandingThere, streamsOf } from './find-on-no-relay.ts';
import type { OwnRumor } from './own-rumor.ts';
import { placesInWraps } from './places-in-wraps.ts';
import { placeOfOwed, type RestoreContext } from './types.ts';

const TIMEOUT_MS = 15_000;
/** Some relays reject requests with more filters. */
const MAX_FILTERS = 10;
/** How long before and after a rumor's date its wrap may be dated. */
const EARLY_SECS = 60;
const LATE_SECS = 600;

/** Ids of wraps that aren't owned by these keys, for example because another app sent them. By rumor id. */
const foreignWraps = new KvPrefixMap<string>({ prefix: STANDING_WRAPS_PREFIX });

export async function findOwnMissing(
  context: RestoreContext,
  owed: readonly OwnRumor[],
  lostAtSecs?: number,
): Promise<readonly OwnRumor[] | undefined> {
  await foreignWraps.ready();
  return findOnNoRelay(context, owed, async (relay, missing) => {
    const found = await findOn(relay, context, missing, filtersByKey(missing));
    const rest = lostAtSecs === undefined ? [] : missing.filter((thing) => !found.has(placeOfOwed(thing)));
    const others: StandingThere[] = [];
    for (const some of chunksOf(filtersByDate(rest), MAX_FILTERS)) {
      others.push(await findOn(relay, context, rest, some));
    }
    return new Set([found, ...others].flatMap((places) => [...places]));
  });
}

async function findOn(
  relay: RelayUrl,
  { community, localSecret, pool, signal }: RestoreContext,
  owed: readonly OwnRumor[],
  filters: readonly NostrFilter[],
): Promise<StandingThere> {
  const events = await patientRelay(pool.relay(relay)).queryStrict(filters, { signal, timeoutMs: TIMEOUT_MS });
  const wraps = new Map(events.flatMap((event) => (event.kind === STREAM_WRAP_KIND ? [[event.id, event]] : [])));
  const wanted = new Map(owed.map((thing) => [thing.rumorId, thing]));
  const places = await placesInWraps([...wraps.values()], streamsOf(owed), (rows) => {
    for (const { rumorId, seal, wrapId } of rows) {
      const thing = wanted.get(rumorId);
      if (!thing) continue;
      if (!isOwnedBy(wraps.get(wrapId), thing.owners)) foreignWraps.set(rumorId, wrapId);
      // Keeps the seal, so that the user needn't sign again. Not for expiring messages, which must not leave anything
      // behind.
      if (!localSecret && !thing.isPassing) void keepSeal(community.idHex, rumorId, seal);
    }
  });
  const takenBack = new Set(events.flatMap(({ kind, pubkey }) => (kind === DELETION_KIND ? pubkey : [])));
  const isTakenBack = ({ owners }: OwnRumor) => owners.some((owner) => takenBack.has(owner));
  return new Set([...places, ...owed.filter(isTakenBack).map(placeOfOwed)]);
}

const isOwnedBy = (wrap: NostrEvent | undefined, owners: readonly Pubkey[]): boolean =>
  wrap?.tags.some(([name, owner]) => name === 'p' && owners.includes(owner as Pubkey)) ?? false;

function filtersByKey(owed: readonly OwnRumor[]): NostrFilter[] {
  const owners = owed.flatMap((thing) => thing.owners);
  const ids = owed.flatMap(({ rumorId }) => foreignWraps.get(rumorId) ?? []);
  const ofStreams = wrapsOf(owed);
  return [
    ...(owners.length > 0
      ? [
          { ...ofStreams, '#p': owners },
          { kinds: [DELETION_KIND], authors: owners },
        ]
      : []),
    ...(ids.length > 0 ? [{ ...ofStreams, ids }] : []),
  ];
}

/** Finds wraps with unknown owners by date. */
function filtersByDate(owed: readonly OwnRumor[]): NostrFilter[] {
  const spans: { since: number; until: number }[] = [];
  for (const { createdAt } of owed.toSorted((a, b) => a.createdAt - b.createdAt)) {
    const last = spans.at(-1);
    const [since, until] = [createdAt - EARLY_SECS, createdAt + LATE_SECS];
    if (last && since <= last.until) last.until = until;
    else spans.push({ since, until });
  }
  return spans.map((span) => ({ ...wrapsOf(owed), ...span }));
}

const wrapsOf = (owed: readonly OwnRumor[]): NostrFilter => ({
  kinds: [STREAM_WRAP_KIND],
  authors: streamsOf(owed).map(({ pk }) => pk),
});
