// Members who missed a key change by mistake have an old root, and can only read the address at which the next one was
// announced. The founders of the later epochs add them to those announcements.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowMs } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { communityGuestbookScope } from '#src/core/names/wire-scopes.ts';
import { registerStreamAuthKeys } from '#src/core/relay/stream-auth.ts';
import { announceWireScopes } from '#src/core/store/wire-bus.ts';
import { translate } from '#src/i18n/translate.ts';
import { ROOT_SCOPE_HEX, wrapBaseKey, wrapEpochKey } from '#src/community/protocol/blobs/key-blobs.ts';
import { groupRekeyChunks, type RekeyRotation } from '#src/community/protocol/blobs/rekey-rotation.ts';
import { buildRekeyRumors } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import { buildSnapshotRumors } from '#src/community/protocol/guestbook/guestbook-rumors.ts';
import { currentGuestbookStreamKey } from '#src/community/protocol/guestbook/guestbook-stream-keys.ts';
import { randomKey32, ZERO_ID } from '#src/community/protocol/keys/key-info.ts';
import { deriveBaseRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import { hasCommunityPermission, isCommunityManager } from '#src/community/protocol/roster/member-permissions.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState, HeldRoot, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { authorityCitationFor } from '../control/authority-citation.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { quorumOf } from '../control/planes/plane-status.ts';
import { wrapGuestbookRumor } from '../control/wrap-guestbook-rumor.ts';
import { ingestPlaneRumors } from '../store/store-rumors.ts';
import { announcePart, partBudget } from './announce-part.ts';
import { openRootKey } from './adopt-root.ts';
import { commitmentOf } from './found-next-root.ts';
import { encryptForMembers } from './encrypt-for-members.ts';
import { withRoot } from './key-locks.ts';
import { keepOwnAnnouncement } from './kept-announcements.ts';
import { keyReaderOf } from './key-reader.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';
import { REKEY_TEXTS, requireCipher } from './rekey-texts.ts';
import { sendToRelays } from './send-key-rumor.ts';
import type { RefoundAccess } from './types.ts';

const UNREADABLE = {
  id: 'useRekey.rescueUnreadable',
  defaultMessage:
    "Couldn't read the earlier changes of keys from enough of the community's relays, so nothing was sent. Check your connection and try again.",
};
const MEMBERS_PER_SNAPSHOT = 400;

export interface RescueReport {
  readonly targets: number;
  /**
   * Number of epochs whose root was sent again, that were founded by others, and for which this device lacks the keys.
   */
  readonly hops: number;
  readonly notMine: number;
  readonly missingKeys: number;
  readonly chunks: number;
  /** Whether the guestbook lists them as members again. */
  readonly relisted: boolean;
}

interface RootHop {
  readonly streamKey: StreamKey;
  readonly rumors: readonly StreamRumor[];
}

/** Rejects with a message for the user. Keeps the lock, so that no new root is founded meanwhile. */
export const rescueMembers = (
  access: RefoundAccess,
  community: Community,
  state: ControlState | undefined,
  members: readonly Pubkey[],
): Promise<RescueReport> => withRoot(access, community, (now) => sendRootsAgain(access, now, state, members));

async function sendRootsAgain(
  access: RefoundAccess,
  community: Community,
  state: ControlState | undefined,
  members: readonly Pubkey[],
): Promise<RescueReport> {
  const { user } = access;
  if (!state) throw new Error(translate(REKEY_TEXTS.notReady));
  if ((await readDissolvedAt(community.idHex)) !== undefined) {
    throw new Error(translate(REKEY_TEXTS.dissolvedNoAdvance));
  }
  requireCipher(user);
  if (!hasCommunityPermission(state.roster, user.pubkey, state.ownerHex, PERMISSIONS.BAN)) {
    throw new Error(translate(REKEY_TEXTS.noPermission));
  }
  const targets = [...new Set(members)].filter((member) => member !== user.pubkey && !state.banned.has(member));
  const none = { targets: targets.length, hops: 0, notMine: 0, missingKeys: 0, chunks: 0, relisted: false };
  if (targets.length === 0) return none;

  const hops: RootHop[] = [];
  let { missingKeys, notMine } = none;
  for (let epoch = 1n; epoch <= community.rootEpoch; epoch++) {
    const [before, root] = [epoch - 1n, epoch].map((wanted) => rootAt(community, wanted));
    const hop = before && root && (await planHop(access, community, state, before, root, targets));
    if (!before || !root) missingKeys++;
    else if (hop) hops.push(hop);
    else notMine++;
  }
  let chunks = 0;
  for (const { rumors, streamKey } of hops) {
    for (const rumor of rumors) {
      const failure = translate(REKEY_TEXTS.noRelayAcceptedRotation);
      await keepOwnAnnouncement(community.idHex, await announcePart(access, community, rumor, streamKey, failure));
      chunks++;
    }
  }
  const isWholeWay = BigInt(hops.length) === community.rootEpoch;
  const relisted = isWholeWay && (await relist(access, community, state, targets).catch(() => false));
  return { ...none, hops: hops.length, notMine, missingKeys, chunks, relisted };
}

function rootAt(community: Community, epoch: HeldRoot['epoch']): HeldRoot | undefined {
  const { controlPk, heldRoots, refounder, root, rootEpoch } = community;
  if (epoch !== rootEpoch) return heldRoots.find((held) => held.epoch === epoch);
  return { epoch, key: root, ...(controlPk && { controlPk }), ...(refounder && { refounder }) };
}

/** Resolves to `undefined` if another member founded the epoch. */
async function planHop(
  { pool, user }: RefoundAccess,
  community: Community,
  state: ControlState,
  before: HeldRoot,
  root: HeldRoot,
  targets: readonly Pubkey[],
): Promise<RootHop | undefined> {
  const { controlRoot, id, relays, rootEpoch } = community;
  const { controlPk, epoch, key } = root;
  const streamKey = deriveBaseRekeyPseudonymKey(before.key, id, epoch);
  const { rows, wholeRelays } = await readRekeyScopes(pool, community, [{ keys: [streamKey] }]);
  if (wholeRelays.length < quorumOf(relays.length)) throw new Error(translate(UNREADABLE));
  const wanted = [{ scopeIdHex: ROOT_SCOPE_HEX, newEpoch: epoch }];
  const rotations = groupRekeyChunks(await storedRekeyChunks(community, wanted, rows));
  const prevCommit = commitmentOf(before.epoch, before.key);
  const mine = rotations.find((rotation) => rotation.rotator === user.pubkey && rotation.prevCommit === prevCommit);
  if (!(await isOwnRoot(mine, root, community, user))) return undefined;

  const isStaff = (member: Pubkey) =>
    member === user.pubkey || isCommunityManager(state.roster, member, state.ownerHex);
  const staffRoot = epoch === rootEpoch ? controlRoot : undefined;
  const keyFor = (member: Pubkey) =>
    controlPk
      ? wrapBaseKey(epoch, key, controlPk, isStaff(member) ? staffRoot : undefined)
      : wrapEpochKey(ZERO_ID, epoch, key);
  const blobs = await encryptForMembers(user, [...targets, user.pubkey], ROOT_SCOPE_HEX, epoch, keyFor);
  const step = { scopeHex: ROOT_SCOPE_HEX, newEpoch: epoch, prevEpoch: before.epoch, prevCommit };
  const authority = mine?.authority ?? authorityCitationFor(community, state, user.pubkey);
  const rumors = buildRekeyRumors(user.pubkey, step, blobs, nowMs(), authority, {
    budget: await partBudget(community),
    startAfter: mine?.chunkCount ?? 0,
    severed: rotations.some(({ severed }) => severed),
  });
  return { streamKey, rumors };
}

async function isOwnRoot(
  mine: RekeyRotation | undefined,
  root: HeldRoot,
  { id }: Community,
  user: RefoundAccess['user'],
): Promise<boolean> {
  const reader = keyReaderOf(user);
  const sent = mine && reader && (await openRootKey(mine, id, reader));
  return sent ? bytesToHex(sent.newRoot) === bytesToHex(root.key) : root.refounder === user.pubkey;
}

/** Resolves to `false` if any part of the list wasn't accepted. */
async function relist(
  { loadMembers, pool, user }: RefoundAccess,
  community: Community,
  state: ControlState,
  targets: readonly Pubkey[],
): Promise<boolean> {
  const known = await loadMembers(community, state);
  const missing = targets.filter((member) => !known.has(member));
  const streamKey = currentGuestbookStreamKey(community);
  registerStreamAuthKeys([streamKey], community.relays);
  let isTaken = true;
  for (let start = 0; start < missing.length; start += MEMBERS_PER_SNAPSHOT) {
    const members = missing.slice(start, start + MEMBERS_PER_SNAPSHOT);
    for (const rumor of buildSnapshotRumors(user.pubkey, members, bytesToHex(randomKey32()), nowMs())) {
      const wrap = await wrapGuestbookRumor(rumor, streamKey, user.signer);
      if (!(await sendToRelays(pool, community.relays, wrap))) isTaken = false;
      else await ingestPlaneRumors(community.idHex, [openStreamWrap(wrap, streamKey).finish()], 'guestbook');
    }
  }
  announceWireScopes([communityGuestbookScope(community.idHex)]);
  return isTaken;
}
