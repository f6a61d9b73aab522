// Asks relays to delete the wraps of a message, so that people who join later don't find it (NIP-09).
import { bytesToHex } from '@noble/hashes/utils.js';
import { getPublicKey } from 'nostr-tools/pure';
import { nowSeconds } from '#src/core/clock.ts';
import type { NostrEvent, NostrFilter } from '#src/core/contracts/events.ts';
import type { EventId, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { lendStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { finalizeWithPow } from '#src/accounts/signers/proof-of-work.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { STREAM_WRAP_KIND } from '#src/community/protocol/kinds.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import { oweToRelays } from '#src/core/publish/owe-to-relays.ts';
import { forgetWrapOwnKey, ownerKeysOf } from './wrap-owner-keys.ts';

export interface RelayOperations {
  query(relay: RelayUrl, filters: readonly NostrFilter[], signal: AbortSignal): Promise<NostrEvent[]>;
  publish(relay: RelayUrl, event: NostrEvent, signal: AbortSignal): Promise<void>;
}

export interface Retraction {
  /** Whether each wrap was deleted with its owner's key on some relay. */
  readonly byOwner: boolean;
  /** Whether they were also deleted with the stream's own key. */
  readonly byPlane: boolean;
  /** Whether nothing is left to do. */
  readonly settled: boolean;
  /** Whether every relay has answered and has no wraps left that it wasn't asked to delete. */
  readonly everywhere: boolean;
}

const TIMEOUT_MS = 6_000;
/** 90 days. */
const RETRACTION_SECS = 7_776_000;
/** 30 days. */
const DELETION_SECS = 2_592_000;

export const relayOperations = (pool: Pick<RelayPool, 'relay'>): RelayOperations => ({
  query: async (relay, filters, signal) => pool.relay(relay).queryStrict(filters, { signal }),
  publish: async (relay, event, signal) => pool.relay(relay).event(event, { signal }),
});

/** Never rejects: a relay that can't be reached keeps its wraps. */
export async function retractWraps(
  operations: RelayOperations,
  relays: readonly RelayUrl[],
  groups: readonly StreamKey[],
  rumorIds: readonly EventId[],
  localSecret: Uint8Array | undefined,
  { nowSecs = nowSeconds(), timeoutMs = TIMEOUT_MS }: { readonly nowSecs?: number; readonly timeoutMs?: number } = {},
): Promise<Retraction> {
  const ownerKeys = await findOwnerKeys(groups, rumorIds, localSecret);
  const nothing = { byOwner: false, byPlane: false, everywhere: false };
  if (ownerKeys.size === 0) return { ...nothing, settled: true };

  // The wraps can be older than the last key change.
  const giveBackKeys = lendStreamAuthKeys(groups, relays);
  const ownerOf = ({ tags }: NostrEvent) => ownerKeys.get(tagValue(tags, 'p') ?? '');
  const filter = { kinds: [STREAM_WRAP_KIND], authors: groups.map(({ pk }) => pk), '#p': [...ownerKeys.keys()] };
  const answers = await Promise.allSettled(
    relays.map((relay) => operations.query(relay, [filter], AbortSignal.timeout(timeoutMs))),
  );
  giveBackKeys();
  const found = answers.flatMap((answer) => (answer.status === 'fulfilled' ? answer.value.filter(ownerOf) : []));
  const wraps = [...new Map(found.map((wrap) => [wrap.id, wrap])).values()];
  const isReached = answers.some(({ status }) => status === 'fulfilled');
  const forgetKeys = async () => {
    if (!localSecret) await Promise.all(rumorIds.map(forgetWrapOwnKey));
  };
  /** Resolves to the relays that have accepted the deletion. */
  const retract = async (ids: readonly string[], secretKey: Uint8Array | undefined) => {
    if (!secretKey) return new Set<RelayUrl>();
    const event = await buildWrapRetraction(ids, secretKey, nowSecs);
    const signal = AbortSignal.timeout(timeoutMs);
    const sending = relays.map((relay) => operations.publish(relay, event, signal));
    const outcomes = await Promise.allSettled(sending);
    if (outcomes.some(({ status }) => status === 'fulfilled')) oweToRelays(event, relays, sending);
    return new Set(relays.filter((_, index) => outcomes[index]?.status === 'fulfilled'));
  };
  if (wraps.length === 0) {
    // Someone else may have had the wraps deleted. This keeps the account's other devices from sending them again.
    const noWrap = bytesToHex(randomKey32());
    if (isReached && localSecret) await Promise.all(Array.from(ownerKeys.values(), (key) => retract([noWrap], key)));
    if (isReached) await forgetKeys();
    return { ...nothing, settled: isReached };
  }

  const streams = groups.filter(({ pk }) => wraps.some(({ pubkey }) => pubkey === pk));
  const [takenFromOwners, takenFromStreams] = await Promise.all([
    Promise.all(wraps.map((wrap) => retract([wrap.id], ownerOf(wrap)))),
    Promise.all(
      streams.map(({ pk, sk }) => {
        const ids = wraps.filter(({ pubkey }) => pubkey === pk).map(({ id }) => id);
        return retract(ids, sk);
      }),
    ),
  ]);
  const byOwner = takenFromOwners.every(({ size }) => size > 0);
  if (byOwner) await forgetKeys();
  const isGoneFrom = (relay: RelayUrl) =>
    wraps.every(({ pubkey }, index) => {
      const ofStream = takenFromStreams[streams.findIndex(({ pk }) => pk === pubkey)];
      return takenFromOwners[index]?.has(relay) || ofStream?.has(relay);
    });
  return {
    byOwner,
    byPlane: takenFromStreams.some(({ size }) => size > 0),
    settled: byOwner,
    everywhere: answers.every(({ status }) => status === 'fulfilled') && relays.every(isGoneFrom),
  };
}

/**
 * Until when members' devices have to be informed that a message is deleted, in unix seconds; `null` for ever. A relay
 * that missed the retraction would still show the message to people who join later.
 */
export function nextRetractionDeadline(
  { byOwner, byPlane, everywhere }: Retraction,
  messageExpiration: number | undefined,
  nowSecs: number,
): number | null {
  if (!byOwner || !byPlane || !everywhere) return null;
  return Math.min(nowSecs + DELETION_SECS, messageExpiration ?? Number.POSITIVE_INFINITY);
}

/** `secretKey`: the key of the wraps' owner, or that of their stream. */
export const buildWrapRetraction = (
  wrapIds: readonly string[],
  secretKey: Uint8Array,
  nowSecs: number,
): Promise<NostrEvent> =>
  finalizeWithPow(
    {
      kind: DELETION_KIND,
      content: '',
      tags: [
        ...wrapIds.map((id) => ['e', id]),
        ['k', String(STREAM_WRAP_KIND)],
        ['expiration', String(nowSecs + RETRACTION_SECS)],
      ],
      created_at: nowSecs,
    },
    secretKey,
  );

/** The keys that own the message's wraps, by their public keys. */
async function findOwnerKeys(
  groups: readonly StreamKey[],
  rumorIds: readonly EventId[],
  localSecret: Uint8Array | undefined,
): Promise<ReadonlyMap<string, Uint8Array>> {
  const found = groups.flatMap(({ pk }) => rumorIds.map((rumorId) => ownerKeysOf(localSecret, pk, rumorId)));
  return new Map((await Promise.all(found)).flat().map((secretKey) => [getPublicKey(secretKey), secretKey]));
}
