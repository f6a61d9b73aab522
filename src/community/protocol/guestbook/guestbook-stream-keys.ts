// Each root of a community has its own guestbook. Members write to the newest.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { deriveGuestbookStreamKey } from '../keys/stream-keys.ts';
import type { Community, StreamKey } from '../types.ts';
import type { Guestbook } from './types.ts';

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
  readonly live: Guestbook;
  /** Those of former roots, newest first. */
  readonly former: readonly Guestbook[];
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
  const former: Guestbook[] = [];
  for (const { epoch, key, refounder = owner } of heldRoots.toSorted((a, b) => Number(b.epoch - a.epoch))) {
    if (epoch === 0n) continue;
    const { pk } = deriveGuestbookStreamKey(key, id, epoch);
    authorityOf.set(pk, refounder);
    if (epoch < rootEpoch) former.push({ pk, refounder });
  }
  const { pk } = currentGuestbookStreamKey(community);
  if (rootEpoch === 0n) return { authorityOf, live: { pk }, former };
  const current = heldRoots.find(({ epoch }) => epoch === rootEpoch);
  const refounder = community.refounder ?? current?.refounder ?? owner;
  authorityOf.set(pk, refounder);
  return { authorityOf, live: { pk, refounder }, former };
}

export const guestbookAuthorities = (community: Community): ReadonlySet<Pubkey> =>
  new Set(guestbookAuthorityMap(community).authorityOf.values());
