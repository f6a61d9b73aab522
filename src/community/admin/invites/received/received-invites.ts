// The decrypted invites that an account has received, in a separate tenant of the device database. Their content is
// sealed, because it contains keys.
import { nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { invitesStoreTenant } from '#src/core/names/databases.ts';
import { invitesCursorName } from '#src/core/names/kv-prefixes.ts';
import { GIFT_WRAP_JITTER_SECS } from '#src/core/nostr/kinds.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { openSecret, sealSecret } from '#src/core/vault/vault.ts';
import { parseDirectInviteBundle } from '#src/community/protocol/invites/direct-invite.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { DIRECT_INVITE_KIND } from '#src/community/protocol/kinds.ts';

export interface ReceivedInvite {
  readonly wrapId: string;
  readonly sender: Pubkey;
  readonly bundle: InviteBundle;
  /** When the invite was written, in seconds. */
  readonly receivedAt: number;
}

const storeOf = (pubkey: Pubkey) => getLocalDb().tenant(invitesStoreTenant(pubkey));
const ALL = [{ kinds: [DIRECT_INVITE_KIND] }];

export async function loadReceivedInvites(pubkey: Pubkey, options?: QueryOptions): Promise<ReceivedInvite[]> {
  const rows = await storeOf(pubkey).query(ALL, options);
  return (await Promise.all(rows.map(openRow))).flatMap((invite) => invite ?? []);
}

/** The ids of the wraps that contained the stored invites. */
export async function receivedWrapIds(pubkey: Pubkey): Promise<ReadonlySet<string>> {
  return new Set((await storeOf(pubkey).query(ALL)).map(({ id }) => id));
}

/** Rejects if the device couldn't store it. */
export async function storeReceivedInvite(
  pubkey: Pubkey,
  wrapId: string,
  { rumor, sender }: { readonly rumor: Rumor; readonly sender: Pubkey },
): Promise<void> {
  await storeOf(pubkey).event({
    id: wrapId,
    pubkey: sender,
    kind: DIRECT_INVITE_KIND,
    // An invite with a future date would reappear after being declined.
    created_at: Math.min(rumor.created_at, nowSeconds()),
    tags: [],
    content: await sealSecret(rumor.content),
  });
}

/** The time from which relays are queried. Wraps are backdated randomly, so the last days are always read again. */
export async function readInvitesCursor(pubkey: Pubkey): Promise<number> {
  const newest = (await readFolded<number>(invitesCursorName(pubkey))) ?? 0;
  return Math.max(0, newest - GIFT_WRAP_JITTER_SECS);
}

/** Never moves the cursor back or into the future, because a single wrap with a future date would hide all others. */
export async function saveInvitesCursor(pubkey: Pubkey, newestCreatedAt: number): Promise<void> {
  const newest = Math.min(newestCreatedAt, nowSeconds());
  const known = (await readFolded<number>(invitesCursorName(pubkey))) ?? 0;
  if (newest > known) await writeFolded(invitesCursorName(pubkey), newest);
}

async function openRow({ content, created_at: receivedAt, id, pubkey }: Rumor): Promise<ReceivedInvite | undefined> {
  // An invite sealed with a lost key can't be recovered. If the system's secret store is locked, it can be read later.
  const text = await openSecret(content).catch(() => undefined);
  const bundle = text === undefined ? undefined : parseDirectInviteBundle(DIRECT_INVITE_KIND, text);
  return bundle && { wrapId: id, sender: pubkey as Pubkey, bundle, receivedAt };
}
