// Replaces the root of the whole community. Members who receive the new root follow; all others can't read what is
// written afterwards.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { type BaseKey, ROOT_SCOPE_HEX, wrapBaseKey } from '#src/community/protocol/blobs/key-blobs.ts';
import { type RekeyRotation, rotatedTo } from '#src/community/protocol/blobs/rekey-rotation.ts';
import { trustedRootRotations } from '#src/community/protocol/blobs/trusted-rotations.ts';
import { editionsToCarry } from '#src/community/protocol/fold/editions-to-carry.ts';
import { lostBans } from '#src/community/protocol/fold/lost-bans.ts';
import { epochKeyCommitment } from '#src/community/protocol/keys/entity-ids.ts';
import { randomKey32 } from '#src/community/protocol/keys/key-info.ts';
import { deriveBaseRekeyPseudonymKey, deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import { hasCommunityPermission, isCommunityManager } from '#src/community/protocol/roster/member-permissions.ts';
import { outranks } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community, ControlState, Epoch, Hex64 } from '#src/community/protocol/types.ts';
import { authorityCitationFor } from '../control/authority-citation.ts';
import { firstSortingKey, mintControlRoot, mintRekeyKey } from '../keys/minted-keys.ts';
import { isServed, openRootKey } from './adopt-root.ts';
import { announceCopies } from './announce-copies.ts';
import { partBudget } from './announce-part.ts';
import { carryEditions } from './carry-editions.ts';
import { communityNow, saveNewRoot } from './community-now.ts';
import { encryptForMembers } from './encrypt-for-members.ts';
import { finishRefound } from './finish-refound.ts';
import { keepWrapsOf } from './kept-wraps.ts';
import { keyReaderOf } from './key-reader.ts';
import { readMembers, readWholeState } from './read-before-refounding.ts';
import { readRekeyScopes, storedRekeyChunks } from './read-rekey-scopes.ts';
import { type RefoundJournal, saveRefoundJournal } from './refound-journal.ts';
import { REKEY_TEXTS } from './rekey-texts.ts';
import type { RefoundAccess, RefoundRequest } from './types.ts';
import { vouchForRoot } from './vouch-for-root.ts';
import { withNewRoot } from './with-new-root.ts';

const TEXTS = messageDescriptorMap({
  dontOutrankEvery: {
    id: 'useRekey.dontOutrankEvery',
    defaultMessage: "You don't outrank every member this would remove, so they would ignore the new keys.",
  },
});

/**
 * `earlier`: an earlier attempt by this device from the same root, whose keys members may already have. Resolves to
 * false if another device of the account has given the new root to someone who is to be excluded. That root is then in
 * force and has to be replaced.
 */
export async function foundNextRoot(
  access: RefoundAccess,
  community: Community,
  { exclude, keep, onlyKeep = false, onProgress = () => {} }: RefoundRequest,
  earlier?: RefoundJournal,
): Promise<boolean> {
  const { pool, user } = access;
  const askedBudget = partBudget(community);
  onProgress({ step: 'reading' });
  const { editions, state } = await readWholeState(pool, community);
  requireRight(state, user.pubkey, exclude);
  const isPresent = communityNow(access, community.idHex)?.rootEpoch === community.rootEpoch;
  if (!isPresent) throw new Error(translate(REKEY_TEXTS.rotatedMeanwhile));

  const isSettled = onlyKeep || earlier?.onlyKeep === true;
  const members = isSettled ? [] : await readMembers(access, community, state);
  // Another moderator may have banned a member at the same moment, in a version of the ban list that lost.
  const removed = new Set([...exclude, ...state.banned, ...lostBans(editions, state, community.id)]);
  const invited = [...keep, ...members].filter((member) => !removed.has(member));
  const { begun, keys } = await newRootKeys(access, community, state, earlier !== undefined);
  const holds = rotatedTo(begun ? [begun] : []);
  const leaked = earlier ? [] : [...removed].filter(holds);
  const recipients = [...new Set([user.pubkey, ...(earlier?.recipients ?? []), ...invited, ...leaked])];
  const waiting = recipients.filter((member) => !holds(member));

  const epoch = community.rootEpoch + 1n;
  const plain = wrapBaseKey(epoch, keys.newRoot, keys.controlPk);
  const plainForStaff = wrapBaseKey(epoch, keys.newRoot, keys.controlPk, keys.controlRoot);
  const isStaff = (member: Pubkey) =>
    member === user.pubkey || isCommunityManager(state.roster, member, state.ownerHex);
  const blobs = await encryptForMembers(
    user,
    waiting,
    ROOT_SCOPE_HEX,
    epoch,
    (member) => (isStaff(member) ? plainForStaff : plain),
    (done) => onProgress({ step: 'encrypting', done, total: waiting.length }),
  );

  const newCommit = commitmentOf(epoch, keys.newRoot);
  const root = { epoch, key: keys.newRoot, controlPk: keys.controlPk, controlRoot: keys.controlRoot };
  const refounder = user.pubkey;
  // Everything is copied to its new address before the root is announced, so that members who follow find the community
  // as it was.
  const carried = editionsToCarry(state, editions, community.id);
  const place = withNewRoot(community, { ...root, refounder }, 0);
  const sendWrap = await keepWrapsOf(community.idHex, newCommit);
  await carryEditions(
    pool,
    community,
    place,
    carried,
    (done) => onProgress({ step: 'carrying', done, total: carried.length }),
    sendWrap,
  );
  if (!(await vouchForRoot(access, place, state, sendWrap))) {
    throw new Error(translate(REKEY_TEXTS.noRelayAcceptedRotation));
  }

  const rotatedAtMs = nowMs();
  // People who received this root in an earlier attempt still have to be excluded, however often the device is closed
  // until then.
  const gone = [...(earlier?.exclude ?? []), ...exclude, ...holdersAmong(removed, community, state)];
  const journal: RefoundJournal = {
    newEpoch: String(epoch),
    priorEpoch: String(community.rootEpoch),
    newCommit,
    recipients,
    exclude: [...new Set(gone)].filter((member) => !recipients.includes(member)),
    onlyKeep: isSettled,
    rotatedAtMs,
    channelBase: Object.fromEntries(
      community.privateChannels.map((channel) => [bytesToHex(channel.id) as ChannelId, String(channel.epoch)]),
    ),
    snapshotId: bytesToHex(randomKey32()),
  };
  saveRefoundJournal(user.pubkey, community.idHex, journal);
  onProgress({ step: 'rolling', done: 0, total: 0 });

  const step = {
    scopeHex: ROOT_SCOPE_HEX,
    newEpoch: epoch,
    prevEpoch: community.rootEpoch,
    prevCommit: commitmentOf(community.rootEpoch, community.root),
  };
  const announcement = {
    step,
    streamKey: deriveBaseRekeyPseudonymKey(community.root, community.id, epoch),
    copies: blobs,
    begun,
    ms: rotatedAtMs,
    authority: authorityCitationFor(community, state, user.pubkey),
    severed: journal.exclude.length > 0,
    budget: await askedBudget,
    failure: translate(REKEY_TEXTS.noRelayAcceptedRotation),
  };
  await announceCopies(access, community, announcement, (done, total) => onProgress({ step: 'rolling', done, total }));

  const next = withNewRoot(community, { ...root, refounder }, Math.floor(rotatedAtMs / 1000));
  await saveNewRoot(access, next);
  await finishRefound(access, { prior: community, next, state, journal }, onProgress);
  return leaked.length === 0;
}

/** Members who were banned under the current root still have it, and may have invite links to it. */
export function holdersAmong(
  removed: ReadonlySet<Pubkey>,
  { heldRoots, rootEpoch }: Community,
  { bannedAt }: ControlState,
): Pubkey[] {
  const beganSecs = heldRoots.find(({ epoch }) => epoch === rootEpoch - 1n)?.retiredAt ?? 0;
  return [...removed].filter((member) => (bannedAt.get(member) ?? Number.POSITIVE_INFINITY) >= beganSecs);
}

export const commitmentOf = (epoch: Epoch, key: Uint8Array): Hex64 => bytesToHex(epochKeyCommitment(epoch, key));

function requireRight({ ownerHex, roster }: ControlState, self: Pubkey, exclude: readonly Pubkey[]): void {
  if (!hasCommunityPermission(roster, self, ownerHex, PERMISSIONS.BAN)) {
    throw new Error(translate(REKEY_TEXTS.noPermission));
  }
  if (exclude.some((member) => member !== self && !outranks(roster, self, ownerHex, member))) {
    throw new Error(translate(TEXTS.dontOutrankEvery));
  }
}

/**
 * Returns the same keys for every attempt, with the rotation that has been announced so far. If the account has started
 * on another device, the keys are that device's. If someone else has already founded the epoch, this device has to
 * follow first.
 */
async function newRootKeys(
  { pool, secrets, user }: RefoundAccess,
  community: Community,
  state: ControlState,
  isOwnRetry: boolean,
): Promise<{ readonly keys: Required<BaseKey>; readonly begun: RekeyRotation | undefined }> {
  const { id, idHex, root, rootEpoch } = community;
  const epoch = rootEpoch + 1n;
  const { isContested, rotations } = await readNextRotations(pool, community, state);
  const begun = rotations.find(({ rotator }) => rotator === user.pubkey);
  const reader = keyReaderOf(user);
  const known = begun && reader && (await openRootKey(begun, id, reader));
  const isUnknown = begun !== undefined && !known?.controlRoot;
  const isTaken = isOwnRetry
    ? isUnknown && isServed(begun, user.pubkey)
    : isUnknown || rotations.some(({ complete }) => complete);
  if (isTaken) throw new Error(translate(REKEY_TEXTS.rotatedMeanwhile));
  if (known?.controlPk && known.controlRoot) {
    const { controlPk, controlRoot, newRoot } = known;
    return { keys: { newRoot, controlPk, controlRoot }, begun };
  }
  const prevCommit = commitmentOf(rootEpoch, root);
  // Some members may have followed a moderator who was banned only afterwards. They switch to the key that sorts first.
  const newKey = isContested ? firstSortingKey : undefined;
  const newRoot = await mintRekeyKey(secrets, idHex, ROOT_SCOPE_HEX, epoch, prevCommit, newKey);
  const controlRoot = await mintControlRoot(secrets, idHex, epoch, prevCommit);
  return { keys: { newRoot, controlRoot, controlPk: deriveControlSignerKey(controlRoot, id, epoch).pk }, begun };
}

/** `isContested`: whether a root was announced by someone who isn't allowed to, or no longer is. */
async function readNextRotations(
  pool: RefoundAccess['pool'],
  community: Community,
  state: ControlState,
): Promise<{ readonly rotations: readonly RekeyRotation[]; readonly isContested: boolean }> {
  const { id, root, rootEpoch } = community;
  const newEpoch = rootEpoch + 1n;
  const { rows } = await readRekeyScopes(pool, community, [
    { keys: [deriveBaseRekeyPseudonymKey(root, id, newEpoch)] },
  ]);
  const chunks = await storedRekeyChunks(community, [{ scopeIdHex: ROOT_SCOPE_HEX, newEpoch }], rows);
  const rotations = trustedRootRotations(chunks, state, id, { epoch: rootEpoch, key: root });
  return {
    rotations,
    isContested: chunks.some(({ rotator }) => !rotations.some((trusted) => trusted.rotator === rotator)),
  };
}
