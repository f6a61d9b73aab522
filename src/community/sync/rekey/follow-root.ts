// Checks whether another member has founded a new root, and moves to it.
import { bytesToHex } from '@noble/hashes/utils.js';
import { steadyMs } from '#src/core/clock.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { rootRekeyScope } from '#src/core/names/kv-prefixes.ts';
import { ROOT_SCOPE_HEX } from '#src/community/protocol/blobs/key-blobs.ts';
import type { RekeyChunk } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { type EpochKey, trustedRootRotations } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { rootNameOf } from '#src/community/protocol/keys/root-name.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community, ControlState, Epoch, HeldRoot } from '#src/community/protocol/types.ts';
import { isControlShown } from '../control/planes/plane-status.ts';
import { otherSiteRelays, relaysToRead } from '../control/planes/site-relays.ts';
import { joinMaterialFromCommunity, LOST_ROOT_SECS } from '../list/join-material.ts';
import type { CommunityListEntry } from '../list/types.ts';
import { findNextRoot, findRivalRoot, isOwnersWord, isRecent, isServed, type ReadLater } from './adopt-root.ts';
import { communityNow, saveNewRoot } from './community-now.ts';
import { rootSettled, withRoot } from './key-locks.ts';
import { keyReaderOf } from './key-reader.ts';
import { ownersLaterRoots } from './owners-later-roots.ts';
import { planPoll } from './plan-poll.ts';
import { type RekeyScope, readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';
import { refreshState } from './refresh-state.ts';
import type { KeyAccess } from './types.ts';

/** Up to this number, parts can be read again without much cost. */
const FEW_PARTS = 4;

const RECENT_MS = 20_000;
/** When this page last found that a community has no later root, by its place. */
const currentMs = new Map<string, number>();
/** The first roots of all communities have the same name. */
const placeOf = (community: Community): string => `${community.idHex}@${rootNameOf(community)}`;

/**
 * `moved`: there is another root. `cut`: this account was locked out. `stranded`: the community had a new root before
 * the account joined, and its invite link will lead to that. `dead-end`: the link never will.
 */
export type RootStanding = 'current' | 'moved' | 'cut' | 'stranded' | 'dead-end';

/** The result of a check, and the change that it requires to the account's list. */
interface Finding {
  readonly standing: RootStanding;
  readonly adopt?: () => Promise<unknown>;
}

/** Checks once and updates the account's list. Waits while this device is founding a root itself. */
export async function followRoot(
  access: KeyAccess,
  community: Community,
  state: ControlState,
  entry: CommunityListEntry,
  signal?: AbortSignal,
): Promise<RootStanding> {
  const { idHex, rootEpoch } = community;
  await rootSettled(community);
  if ((communityNow(access, idHex)?.rootEpoch ?? rootEpoch) !== rootEpoch) return 'moved';
  // Outside the lock, because relays can be slow, and founding a root shouldn't have to wait for a check.
  const { adopt, standing } = await checkRoot(access, community, state, entry, signal);
  if (!adopt) return standing;
  return withRoot(access, community, async (now) => {
    signal?.throwIfAborted();
    if (now.rootEpoch !== rootEpoch) return 'moved';
    await adopt();
    return standing;
  });
}

/**
 * Check this before saving channel keys from others. People who were locked out can have relays delete their ban, and
 * then announce keys to members who were away. These would never find back to the right ones.
 */
export async function hasNewRoot(
  access: KeyAccess,
  community: Community,
  state: ControlState,
  signal?: AbortSignal,
): Promise<boolean> {
  const entry = access.entryNow(community.idHex);
  const isKnown = steadyMs() - (currentMs.get(placeOf(community)) ?? -Infinity) < RECENT_MS;
  if (!entry || isKnown) return false;
  return (await followRoot(access, community, state, entry, signal)) === 'moved';
}

async function checkRoot(
  access: KeyAccess,
  community: Community,
  state: ControlState,
  entry: CommunityListEntry,
  signal: AbortSignal | undefined,
): Promise<Finding> {
  const { pool, user } = access;
  const reader = keyReaderOf(user);
  if (!reader) return { standing: 'current' };
  const { idHex, rootEpoch } = community;
  const prior = rivalledRoot(community);
  // Loaded together: they can be long, and each query of the store scans those of all roots.
  const wanted = [rootEpoch + 1n, ...(prior ? [rootEpoch] : [])].map((newEpoch) => ({
    scopeIdHex: ROOT_SCOPE_HEX,
    newEpoch,
  }));
  const scopes = scopesToRead(community, state, user.pubkey, prior, await storedRekeyChunks(community, wanted));
  if (!scopes) return { standing: 'current' };
  // Only for reading: the account keeps the community's own relays.
  const withSite = { ...community, relays: relaysToRead(community) };
  const reading = scopes.length > 0 ? await readRekeyScopes(pool, withSite, scopes, signal) : undefined;
  signal?.throwIfAborted();
  // Before the site's relays are read for anything else, it must be certain that they have no new keys. The community's
  // own can't tell: somebody else may have their addresses by now.
  const ofSite = isControlShown(community) ? [] : otherSiteRelays(community);
  const isCertain = !reading || ofSite.length === 0 || ofSite.some((url) => reading.wholeRelays.includes(url));
  const places = isCertain ? withSite : community;
  const current = (): Finding => {
    if (!isCertain) throw new Error('New keys may have been missed.');
    return { standing: 'current' };
  };

  const chunks = await storedRekeyChunks(community, wanted, reading?.rows);
  const rivals = chunks.filter(({ newEpoch }) => newEpoch === rootEpoch);
  const laterAfter = (some: readonly RekeyChunk[], from: EpochKey): ReadLater => {
    let later: ReturnType<ReadLater> | undefined;
    return () => (later ??= ownersLaterRoots(pool, places, some, from, reader, signal));
  };
  const readLaterRivals = prior && laterAfter(rivals, prior);
  const findPreferred = async (rights: ControlState) =>
    readLaterRivals && findRivalRoot(rivals, community, prior, rights, reader, readLaterRivals);
  const announced = chunks.filter(({ newEpoch }) => newEpoch > rootEpoch);
  if (announced.length === 0 && !(await findPreferred(state))) {
    const finding = current();
    registerExitReset('looks for new roots', () => currentMs.clear());
    currentMs.set(placeOf(community), steadyMs());
    return finding;
  }

  const isDecided = isOwnersWord(announced, community, user.pubkey);
  const newest = isDecided ? state : await refreshState(pool, places, state);
  signal?.throwIfAborted();
  const preferred = isDecided ? undefined : await findPreferred(newest);
  if (preferred) return { standing: 'moved', adopt: () => replaceLostRoot(access, community, preferred, entry) };

  const readLater = laterAfter(announced, { epoch: rootEpoch, key: community.root });
  const found = await findNextRoot(announced, community, newest, reader, entry.added_at, readLater);
  signal?.throwIfAborted();
  if (found.kind === 'found') {
    const { severed } = found;
    return { standing: 'moved', adopt: () => moveToRoot(access, found.community, severed) };
  }
  const excludedAt = Number(rootEpoch) + 1;
  if (found.kind === 'cut' && (entry.excluded_at_epoch ?? 0) < excludedAt) {
    const exclude = () => access.changeList({ type: 'exclude', communityId: idHex, epoch: excludedAt });
    return { standing: 'cut', adopt: exclude };
  }
  if (found.kind === 'stranded' && found.severed) return { standing: 'dead-end' };
  return found.kind === 'nothing' ? current() : { standing: found.kind };
}

/**
 * The addresses to read, and what the device lacks there. `undefined` while a long announcement is still arriving.
 * `stored`: the parts that the device has.
 */
function scopesToRead(
  community: Community,
  state: ControlState,
  self: Pubkey,
  prior: HeldRoot | undefined,
  stored: readonly RekeyChunk[],
): RekeyScope[] | undefined {
  const { id, idHex, root, rootEpoch } = community;
  /** The address at which the root after this one is announced. */
  const scopeOf = (key: Uint8Array, epoch: Epoch) => ({
    cursorAt: (relay: RelayUrl) => rootRekeyScope(idHex, rootNameOf({ root: key, rootEpoch: epoch }), relay),
    keys: [deriveBaseRekeyPseudonymKey(key, id, epoch + 1n)],
  });
  const scopes: RekeyScope[] = [];
  const announced = stored.filter(({ newEpoch }) => newEpoch > rootEpoch);
  const rotations = trustedRootRotations(announced, state, id, { epoch: rootEpoch, key: root });
  if (!rotations.some((rotation) => rotation.complete && isServed(rotation, self))) {
    const how = planPoll(idHex, rotations);
    // Otherwise, founders who were locked out by the owner could keep announcing parts, so that members never find
    // their way back.
    if (how === 'later' && !isLedByOther(community)) return undefined;
    const { keys, ...further } = scopeOf(root, rootEpoch);
    if (how !== 'later') scopes.push({ keys, ...(how === 'further' && further) });
  }
  if (prior) {
    // Of two long announcements, the losing one may end later.
    scopes.push({ ...scopeOf(prior.key, prior.epoch), stopsAtKnown: stored.length - announced.length > FEW_PARTS });
  }
  return scopes;
}

async function moveToRoot(access: KeyAccess, next: Community, isSevered: boolean): Promise<void> {
  await saveNewRoot(access, next);
  // The founder of the root is told about the links when that is complete.
  if (next.refounder === access.user.pubkey) return;
  // The next visit tries again.
  await access.renewInviteLinks(next, isSevered ? next.rootEpoch : undefined).catch(() => {});
}

/**
 * The root before the current one, as long as a competitor of the current one may still arrive. The owner's may do so
 * at any time.
 */
function rivalledRoot(community: Community): HeldRoot | undefined {
  const prior = community.heldRoots.find(({ epoch }) => epoch === community.rootEpoch - 1n);
  return prior && (isRecent(prior) || isLedByOther(community)) ? prior : undefined;
}

const isLedByOther = ({ owner, refounder = owner }: Community): boolean => refounder !== owner;

/** Messages under the losing root aren't read by anyone, because only some members received it. */
async function replaceLostRoot(
  { changeList, entryNow, moveApplyForm }: KeyAccess,
  { controlPk, refounder, root, rootEpoch }: Community,
  preferred: Community,
  entry: CommunityListEntry,
): Promise<void> {
  const material = joinMaterialFromCommunity(preferred, { prior: (entryNow(preferred.idHex) ?? entry).current });
  const lost = {
    epoch: Number(rootEpoch),
    key: bytesToHex(root),
    retired_at: LOST_ROOT_SECS,
    ...(refounder && { refounder }),
    ...(controlPk && { control_pk: controlPk }),
  };
  await changeList({
    type: 'refresh-current',
    current: { ...material, held_roots: [...(material.held_roots ?? []), lost] },
  });
  const present = communityNow({ entryNow }, preferred.idHex);
  if (present) void moveApplyForm(present).catch(() => {}); // Applications sent in the meantime can still be read.
}
