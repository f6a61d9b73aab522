// Each root of a community has its own guestbook. Members write to the newest.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { deriveGuestbookStreamKey } from '../keys/stream-keys.ts';
import type { Community, StreamKey } from '../types.ts';

export const currentGuestbookStreamKey = ({ id, root, rootEpoch }: Community): StreamKey =>
  deriveGuestbookStreamKey(root, id, rootEpoch);

export const heldGuestbookStreamKeys = ({ id, heldRoots }: Community): StreamKey[] =>
  heldRoots.map(({ key, epoch }) => deriveGuestbookStreamKey(key, id, epoch));

/**
 * The guestbooks to which members may currently write: those who haven't received the current root yet use the previous
 * one.
 */
export const recentGuestbookStreamKeys = ({ heldRoots, rootEpoch, ...community }: Community): StreamKey[] =>
  heldGuestbookStreamKeys({
    ...community,
    rootEpoch,
    heldRoots: heldRoots.filter(({ epoch }) => epoch >= rootEpoch - 1n),
  });

export interface GuestbookAuthorityMap {
  /** Who may write member snapshots at a guestbook's address. The first root has no snapshots. */
  readonly authorityOf: ReadonlyMap<Pubkey, Pubkey>;
  readonly live: { readonly pk: Pubkey; readonly refounder?: Pubkey };
}

const authorityMaps = new WeakMap<Community, GuestbookAuthorityMap>();

export function guestbookAuthorityMap(community: Community): GuestbookAuthorityMap {
  let known = authorityMaps.get(community);
  if (!known) authorityMaps.set(community, (known = authorityMapOf(community)));
  return known;
}

function authorityMapOf(community: Community): GuestbookAuthorityMap {
  const { heldRoots, id, owner, rootEpoch } = community;
  const authorityOf = new Map<Pubkey, Pubkey>();
  for (const { epoch, key, refounder } of heldRoots) {
    if (epoch > 0n) authorityOf.set(deriveGuestbookStreamKey(key, id, epoch).pk, refounder ?? owner);
  }
  const { pk } = currentGuestbookStreamKey(community);
  if (rootEpoch === 0n) return { authorityOf, live: { pk } };
  const current = heldRoots.find(({ epoch }) => epoch === rootEpoch);
  const refounder = community.refounder ?? current?.refounder ?? owner;
  authorityOf.set(pk, refounder);
  return { authorityOf, live: { pk, refounder } };
}

export const guestbookAuthorities = (community: Community): ReadonlySet<Pubkey> =>
  new Set(guestbookAuthorityMap(community).authorityOf.values());
