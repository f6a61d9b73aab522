// The invites that others have sent to an account, opened, in a part of the device database of their own. They hold keys,
// so their content is sealed.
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
  /** When it was written, in seconds. */
  readonly receivedAt: number;
}

const storeOf = (pubkey: Pubkey) => getLocalDb().tenant(invitesStoreTenant(pubkey));
const ALL = [{ kinds: [DIRECT_INVITE_KIND] }];

export async function loadReceivedInvites(pubkey: Pubkey, options?: QueryOptions): Promise<ReceivedInvite[]> {
  const rows = await storeOf(pubkey).query(ALL, options);
  return (await Promise.all(rows.map(openRow))).flatMap((invite) => invite ?? []);
}

/** The wraps in which they came. */
export async function receivedWrapIds(pubkey: Pubkey): Promise<ReadonlySet<string>> {
  return new Set((await storeOf(pubkey).query(ALL)).map(({ id }) => id));
}

/** Fails when the device did not keep it. */
export async function storeReceivedInvite(
  pubkey: Pubkey,
  wrapId: string,
  { rumor, sender }: { readonly rumor: Rumor; readonly sender: Pubkey },
): Promise<void> {
  await storeOf(pubkey).event({
    id: wrapId,
    pubkey: sender,
    kind: DIRECT_INVITE_KIND,
    // An invite from the future would come back after every refusal.
    created_at: Math.min(rumor.created_at, nowSeconds()),
    tags: [],
    content: await sealSecret(rumor.content),
  });
}

/** From when on relays are to be asked. Wraps are dated back, so the last days are read again. */
export async function readInvitesCursor(pubkey: Pubkey): Promise<number> {
  const newest = (await readFolded<number>(invitesCursorName(pubkey))) ?? 0;
  return Math.max(0, newest - GIFT_WRAP_JITTER_SECS);
}

/** Never moves back, and never ahead of the present: whoever dates a wrap there would hide all others. */
export async function saveInvitesCursor(pubkey: Pubkey, newestCreatedAt: number): Promise<void> {
  const newest = Math.min(newestCreatedAt, nowSeconds());
  const known = (await readFolded<number>(invitesCursorName(pubkey))) ?? 0;
  if (newest > known) await writeFolded(invitesCursorName(pubkey), newest);
}

async function openRow({ content, created_at: receivedAt, id, pubkey }: Rumor): Promise<ReceivedInvite | undefined> {
  // Sealed with a key that is gone, it is lost; while the system's store is locked, it waits.
  const text = await openSecret(content).catch(() => undefined);
  const bundle = text === undefined ? undefined : parseDirectInviteBundle(DIRECT_INVITE_KIND, text);
  return bundle && { wrapId: id, sender: pubkey as Pubkey, bundle, receivedAt };
}
