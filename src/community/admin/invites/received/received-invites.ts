// The decrypted invites that an account has received, in a separate tenant of the device database. Their content is
// sealed, because it contains keys.
import { isClockMeasured, nowMs, nowSeconds } from '#src/core/clock.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import type { QueryOptions } from '#src/core/contracts/store.ts';
import { invitesStoreTenant } from '#src/core/names/databases.ts';
import { invitesCursorName, invitesProgressName } from '#src/core/names/kv-prefixes.ts';
import { GIFT_WRAP_JITTER_SECS, GIFT_WRAP_KIND } from '#src/core/nostr/kinds.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { mapAbreast } from '#src/core/relay/in-slices.ts';
import { type ReadAnswer, ReadPositions } from '#src/core/relay/read-positions.ts';
import { readFolded, writeFolded } from '#src/core/store/fold-cache.ts';
import { getLocalDb } from '#src/core/store/local-db.ts';
import { openSecret, sealSecret } from '#src/core/vault/vault.ts';
import { parseDirectInviteBundle } from '#src/community/protocol/invites/direct-invite.ts';
import type { InviteBundle } from '#src/community/protocol/invites/types.ts';
import { isInviteBundleExpired } from '#src/community/protocol/invites/validate-invite-bundle.ts';
import { DIRECT_INVITE_KIND } from '#src/community/protocol/kinds.ts';

export interface ReceivedInvite {
  readonly wrapId: string;
  readonly sender: Pubkey;
  readonly bundle: InviteBundle;
  /** When the invite was written, in seconds. */
  readonly receivedAt: number;
}

const storeOf = (pubkey: Pubkey) => getLocalDb().tenant(invitesStoreTenant(pubkey));
const OPENED_AT_ONCE = 8;
/** Invites that this page has decrypted, by the id of their wrap. */
const opened = new Map<string, ReceivedInvite | undefined>();

/** Without invites that have expired. */
export async function loadReceivedInvites(pubkey: Pubkey, options?: QueryOptions): Promise<ReceivedInvite[]> {
  registerExitReset('received invites', () => opened.clear());
  const rows = await storeOf(pubkey).query([{ kinds: [DIRECT_INVITE_KIND] }], options);
  const invites = await mapAbreast(rows, OPENED_AT_ONCE, async (row) => {
    options?.signal?.throwIfAborted();
    const invite = opened.has(row.id) ? opened.get(row.id) : await openRow(row);
    if (!invite || !isInviteBundleExpired(invite.bundle, nowMs())) return invite;
    // With a wrong clock, it may still be valid.
    if (isClockMeasured()) await forgetInvite(pubkey, row.id).catch(() => {});
    return undefined;
  });
  return invites.flatMap((invite) => invite ?? []);
}

/** Those of the wraps that needn't be opened, because the device has stored or forgotten what was inside. */
export async function receivedWrapIds(pubkey: Pubkey, ids: readonly string[]): Promise<ReadonlySet<string>> {
  return new Set((await storeOf(pubkey).query([{ ids }])).map(({ id }) => id));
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

/** Keeps only the id of a wrap, so that it isn't fetched and shown to the signer again. */
export const noteOpenedWrap = (pubkey: Pubkey, id: string): Promise<void> =>
  storeOf(pubkey).event({
    id: id as EventId,
    pubkey,
    kind: GIFT_WRAP_KIND,
    created_at: nowSeconds(),
    tags: [],
    content: '',
  });

async function forgetInvite(pubkey: Pubkey, wrapId: string): Promise<void> {
  await storeOf(pubkey).remove([{ ids: [wrapId] }]);
  opened.delete(wrapId);
  await noteOpenedWrap(pubkey, wrapId);
}

/** By account, the date of the newest wrap. */
const cursors = new ReadPositions<number>({ nameOf: invitesCursorName, newestOf: (newest) => newest });

/** The time from which relays are queried. Wraps are backdated randomly, so the last days are always read again. */
export async function readInvitesCursor(pubkey: Pubkey): Promise<number> {
  const newest = (await cursors.load(pubkey)) ?? 0;
  return Math.max(0, newest - GIFT_WRAP_JITTER_SECS);
}

/** Never moves the cursor back or into the future, because a single wrap with a future date would hide all others. */
export async function saveInvitesCursor(pubkey: Pubkey, answer: ReadAnswer, newestCreatedAt: number): Promise<void> {
  const newest = Math.min(newestCreatedAt, nowSeconds());
  if (newest <= ((await cursors.load(pubkey)) ?? 0)) return;
  if ((await cursors.advance(pubkey, answer, (known = 0) => Math.max(known, newest))) === undefined) return;
  // Relays aren't asked for these wraps any more.
  await storeOf(pubkey).remove([{ kinds: [GIFT_WRAP_KIND], until: newest - GIFT_WRAP_JITTER_SECS - 1 }]);
}

/** How far each relay has been read, for `readMail`. */
export const readInvitesProgress = async (pubkey: Pubkey): Promise<Map<string, unknown>> =>
  new Map(await readFolded<ReadonlyMap<string, unknown>>(invitesProgressName(pubkey)));

export const saveInvitesProgress = (pubkey: Pubkey, progress: ReadonlyMap<string, unknown>): Promise<void> =>
  writeFolded(invitesProgressName(pubkey), progress);

async function openRow({ content, created_at: receivedAt, id, pubkey }: Rumor): Promise<ReceivedInvite | undefined> {
  // An invite sealed with a lost key can't be recovered. If the system's secret store is locked, it can be read later.
  const text = await openSecret(content).catch(() => undefined);
  if (text === undefined) return undefined;
  const bundle = parseDirectInviteBundle(DIRECT_INVITE_KIND, text);
  const invite = bundle && { wrapId: id, sender: pubkey as Pubkey, bundle, receivedAt };
  opened.set(id, invite);
  return invite;
}
