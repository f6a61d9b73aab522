// The invite links that an account has created. Each of its devices has a copy; this file merges them.
import type { Epoch, Hex64 } from '../types.ts';
import { parseInviteLink } from './invite-link.ts';
import type { CreatorInviteList, InviteLinkEntry, InviteTombstone } from './types.ts';

/** Larger numbers are milliseconds, which earlier versions wrote. */
const FIRST_MS = 100_000_000_000;

export const emptyCreatorInviteList: CreatorInviteList = { entries: [], tombstones: [] };

/**
 * For links in both lists, `a` takes precedence. Links revoked in either list stay revoked, until the revocation expires
 * in one of them.
 */
export function mergeCreatorInviteLists(a: CreatorInviteList, b: CreatorInviteList): CreatorInviteList {
  const revocations = [...a.tombstones, ...b.tombstones];
  const tombstones = firstByToken([...revocations.filter(({ expires_at }) => expires_at), ...revocations]);
  const revoked = new Set(tombstones.map(({ token }) => token));
  const entries = firstByToken([...a.entries, ...b.entries]).filter(({ token }) => !revoked.has(token));
  return { ...a, ...b, entries, tombstones };
}

/** Removes expired links. Returns the same list if there are none. */
export function pruneExpiredInvites(list: CreatorInviteList, nowSecs: number): CreatorInviteList {
  const isKept = ({ expires_at }: InviteLinkEntry | InviteTombstone) => !isPast(expires_at, nowSecs);
  if (list.entries.every(isKept) && list.tombstones.every(isKept)) return list;
  return { ...list, entries: list.entries.filter(isKept), tombstones: list.tombstones.filter(isKept) };
}

/**
 * Lets revocations of links from before a lock-out expire. No device updates such links, so they can't come back to
 * life. `severedEpochs`: for each community, the root epoch of its last lock-out.
 */
export const expireOldRevocations = (
  list: CreatorInviteList,
  severedEpochs: ReadonlyMap<Hex64, Epoch>,
  nowSecs: number,
): CreatorInviteList => ({
  ...list,
  tombstones: list.tombstones.map((tombstone) => {
    const { community_id, epoch = Infinity } = tombstone;
    return epoch < (severedEpochs.get(community_id) ?? 0n) ? { ...tombstone, expires_at: nowSecs } : tombstone;
  }),
});

export const inviteTombstoneOf = (entry: InviteLinkEntry): InviteTombstone => ({
  token: entry.token,
  community_id: entry.community_id,
  epoch: entryEpoch(entry),
  ...(typeof entry.expires_at === 'number' && { expires_at: entry.expires_at }),
});

export const entryEpoch = ({ epoch }: Pick<InviteLinkEntry, 'epoch'>): number =>
  epoch !== undefined && Number.isSafeInteger(epoch) && epoch > 0 ? epoch : 0;

/** Expiry in seconds, whether it was written in seconds or milliseconds; `undefined` if the link never expires. */
export function expirySeconds(value: unknown): number | undefined {
  if (typeof value !== 'number' || !Number.isFinite(value) || value <= 0) return undefined;
  return value >= FIRST_MS ? Math.floor(value / 1000) : value;
}

/** Filters the link keys to those that still lead into the community, according to this account's own list. */
export function liveLinkSigners(
  signers: readonly Hex64[],
  entries: readonly InviteLinkEntry[] | undefined,
  communityIdHex: Hex64,
  nowSecs: number,
): readonly Hex64[] {
  if (!entries) return signers;
  const live = new Set(
    entries
      .filter(({ community_id, expires_at }) => community_id === communityIdHex && !isPast(expires_at, nowSecs))
      .map(({ url }) => parseInviteLink(url)?.linkSigner),
  );
  return signers.filter((signer) => live.has(signer));
}

const isPast = (expiresAt: unknown, nowSecs: number): boolean => (expirySeconds(expiresAt) ?? Infinity) <= nowSecs;

function firstByToken<Item extends { readonly token: string }>(items: readonly Item[]): Item[] {
  const byToken = new Map<string, Item>();
  for (const item of items) {
    if (typeof item.token === 'string' && !byToken.has(item.token)) byToken.set(item.token, item);
  }
  return [...byToken.values()].toSorted((a, b) => a.token.localeCompare(b.token));
}
