// Deletes the account's own messages in deleted channels from relays, one at a time. Only their author has the keys for
// it, so each account on this device has its own queue.
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { deviceMs, sleep } from '#src/core/clock.ts';
import { type CommunityId, type EventId, isHex64, type Pubkey, type RelayUrl } from '#src/core/contracts/ids.ts';
import type { KvStore } from '#src/core/contracts/store.ts';
import { FORMER_SCRUB_PREFIX, scrubPrefix } from '#src/core/names/kv-prefixes.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import { type RelayOperations, retractWraps } from '../../send/retract-wraps.ts';

const GAP_MS = 1_000;

interface ScrubEntry {
  readonly communityIdHex: CommunityId;
  readonly relays: readonly RelayUrl[];
  /** The streams that may contain the message, with their secret keys if available. */
  readonly addresses: readonly { readonly pk: Pubkey; readonly sk?: string }[];
  readonly queuedAt: number;
}

let isDraining = false;

/** `secrets` must be a store that encrypts its values. */
export const queueScrub = (
  secrets: KvStore,
  { author, rumorId }: { readonly author: Pubkey; readonly rumorId: EventId },
  { groups, ...entry }: Pick<ScrubEntry, 'communityIdHex' | 'relays'> & { readonly groups: readonly StreamKey[] },
): Promise<void> => {
  const addresses = groups.map(({ pk, sk }) => ({ pk, ...(sk && { sk: bytesToHex(sk) }) }));
  return secrets.set(scrubPrefix(author) + rumorId, { ...entry, addresses, queuedAt: deviceMs() });
};

/** Older versions didn't store whose messages these are. So each account on this device tries to delete them. */
async function shareFormerEntries(secrets: KvStore, accounts: Iterable<Pubkey>): Promise<void> {
  for (const { key, value } of await secrets.list({ prefix: FORMER_SCRUB_PREFIX })) {
    const rumorId = key.slice(FORMER_SCRUB_PREFIX.length);
    await Promise.all(Array.from(accounts, (account) => secrets.set(scrubPrefix(account) + rumorId, value)));
    await secrets.delete(key);
  }
}

/**
 * Deletes the messages of the first of these accounts, which are all on this device. Oldest first. Resolves to the
 * number of processed messages. Stops at the first failure, because later ones must wait for it.
 */
export async function drainScrubQueue(
  secrets: KvStore,
  accounts: readonly [active: Pubkey, ...others: Pubkey[]],
  operations: RelayOperations,
  localSecret: Uint8Array | undefined,
  gapMs = GAP_MS,
): Promise<number> {
  if (isDraining) return 0;
  isDraining = true;
  let count = 0;
  try {
    await shareFormerEntries(secrets, accounts);
    const prefix = scrubPrefix(accounts[0]);
    const stored = (await secrets.list({ prefix })).flatMap(({ key, value }) =>
      isScrubEntry(value) ? [{ key, entry: value }] : [],
    );
    const inOrder = stored.toSorted((a, b) => a.entry.queuedAt - b.entry.queuedAt || (a.key < b.key ? -1 : 1));
    for (const { entry, key } of inOrder) {
      const groups = entry.addresses.map(({ pk, sk }): StreamKey => ({
        pk,
        convKey: new Uint8Array(),
        ...(isHex64(sk) && { sk: hexToBytes(sk) }),
      }));
      const rumorId = key.slice(prefix.length) as EventId;
      const { settled } = await retractWraps(operations, entry.relays, groups, [rumorId], localSecret);
      if (!settled) {
        await secrets.set(key, { ...entry, queuedAt: deviceMs() });
        return count;
      }
      await secrets.delete(key);
      count++;
      if (gapMs > 0) await sleep(gapMs);
    }
    return count;
  } finally {
    isDraining = false;
  }
}

function isScrubEntry(value: unknown): value is ScrubEntry {
  if (typeof value !== 'object' || value === null) return false;
  const { addresses, queuedAt, relays } = value as Partial<ScrubEntry>;
  return Array.isArray(addresses) && Array.isArray(relays) && typeof queuedAt === 'number';
}
