// Makes sure that exactly the members who may see a private channel have its key.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowSeconds } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { mapInSlices } from '#src/core/relay/in-slices.ts';
import { patientPool } from '#src/core/relay/patient-relay.ts';
import { buildAccessDeliveries, deliveredTo } from '#src/community/protocol/blobs/access-delivery.ts';
import { type HistoryView, wrapEpochKey, wrapHistoryBlob } from '#src/community/protocol/blobs/key-blobs.ts';
import { groupRekeyChunks, type RekeyRotation, rotatedTo } from '#src/community/protocol/blobs/rekey-rotation.ts';
import type { RekeyChunk } from '#src/community/protocol/blobs/rekey-rumor.ts';
import { historyScopeId } from '#src/community/protocol/keys/entity-ids.ts';
import { deriveChannelStreamKey, deriveRekeyPseudonymKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { ChannelKey, Community, Epoch, StreamRumor } from '#src/community/protocol/types.ts';
import { buildHistoryDelivery } from '../keys/history-delivery.ts';
import { historyViewsOf, loadHistoryViews } from '../keys/history-views.ts';
import { communityNow } from '../rekey/community-now.ts';
import { encryptForMembers } from '../rekey/encrypt-for-members.ts';
import { accessDeliveriesOf, accessStreamOf, readChannelAccessDeliveries } from '../rekey/read-access-deliveries.ts';
import { readRekeyScopes, storedRekeyChunks } from '../rekey/read-rekey-scopes.ts';
import { sendKeyRumor } from '../rekey/send-key-rumor.ts';
import type { KeyAccess } from '../rekey/types.ts';
import { accessCandidates } from './access-candidates.ts';
import { type AccessDutyPlan, keepList, keyHolders, planAccessDuty } from './plan-access-duty.ts';
import type { DutyContext, DutyView } from './types.ts';

const HISTORY_BLOBS = 60;

/**
 * Members to whom this device has sent keys, by community, channel and epoch. Their devices may take a while to receive
 * them.
 */
const handled = new Map<string, Set<Pubkey>>();

/** Resolves to `false` if it couldn't start or was aborted. */
export async function runAccessDuty(context: DutyContext): Promise<boolean> {
  const { access, now, settledFrom, signal } = context;
  const view = now();
  if (!view || view.control.incomplete.size > 0 || !access.user.signer.nip44) return false;
  await loadHistoryViews(access.secrets);
  const { control, guestbook } = view;
  const states = settledFrom ? [control, settledFrom] : [control];
  const candidates = [...new Set(states.flatMap((state) => accessCandidates(state, guestbook.members)))].toSorted();
  const failures: unknown[] = [];
  for (const channel of await changedFirst(context, view, candidates)) {
    if (signal.aborted) return false;
    const folded = control.channels.get(bytesToHex(channel.id));
    if (!folded?.isPrivate || folded.deleted) continue;
    try {
      const plan = await planChannel(context, view, channel, candidates);
      // The plan may be based on incomplete answers.
      if (signal.aborted) return false;
      if (plan) await carryOut(context, view, channel, candidates, plan);
    } catch (error) {
      // The other channels still have to be processed.
      failures.push(error);
    }
  }
  if (failures.length > 0) throw failures[0];
  return !signal.aborted;
}

/**
 * Relays may take minutes to answer for all channels, and the page may be closed before that. So the channels whose
 * readers have changed come first. The order is random otherwise, so that later visits reach the others.
 */
async function changedFirst(
  { settledFrom }: DutyContext,
  { community, control }: DutyView,
  candidates: readonly Pubkey[],
): Promise<ChannelKey[]> {
  const hasChanged = (channelId: ChannelId): boolean => {
    if (!settledFrom) return false;
    const [before, now] = [keyHolders(settledFrom, channelId), keyHolders(control, channelId)];
    return candidates.some((member) => before(member) !== now(member));
  };
  const ranked = await mapInSlices(community.privateChannels, (channel) => ({
    channel,
    rank: Math.random() - Number(hasChanged(bytesToHex(channel.id) as ChannelId)),
  }));
  return ranked.toSorted((a, b) => a.rank - b.rank).map(({ channel }) => channel);
}

async function planChannel(
  { access, settledFrom, signal }: DutyContext,
  { community, control }: DutyView,
  channel: ChannelKey,
  candidates: readonly Pubkey[],
): Promise<AccessDutyPlan | undefined> {
  const channelIdHex = bytesToHex(channel.id) as ChannelId;
  const { epoch } = channel;
  // The user only waits for this after changing roles.
  const pool = settledFrom ? access.pool : patientPool(access.pool);
  const [deliveries, minted, prior] = await Promise.all([
    readChannelAccessDeliveries(pool, community, [channelIdHex], signal),
    readChannelRotations(pool, community, channel.id, epoch, signal),
    readChannelRotations(pool, community, channel.id, epoch - 1n, signal),
  ]);
  // Without those of earlier keys, which only open the history.
  const ofChannel = accessDeliveriesOf(deliveries).filter(({ scopeIdHex }) => scopeIdHex === channelIdHex);
  // Computed in advance in slices, because the plan needs the result for every member, which would block the page in a
  // large community.
  const likelyFirst = [...new Set([...candidates.filter(keyHolders(control, channelIdHex)), ...candidates])];
  for (const isRecipient of [deliveredTo(ofChannel), rotatedTo([...minted, ...prior])]) {
    await mapInSlices(likelyFirst, isRecipient);
  }
  return planAccessDuty({
    control,
    me: access.user.pubkey,
    channelIdHex,
    epoch,
    candidates,
    deliveries: ofChannel,
    minted,
    prior,
    handled: handled.get(handledName(community, channel)) ?? new Set(),
    settledFrom,
  });
}

const handledName = ({ idHex }: Community, { epoch, id }: ChannelKey): string => `${idHex},${bytesToHex(id)},${epoch}`;

async function carryOut(
  { access, rekeyChannel }: DutyContext,
  { community, control }: DutyView,
  channel: ChannelKey,
  candidates: readonly Pubkey[],
  { channelIdHex, cut, deliver, epoch, fresh }: AccessDutyPlan,
): Promise<void> {
  const name = `${community.idHex.slice(0, 8)} #${channelIdHex.slice(0, 8)}`;
  const isCurrent = () =>
    communityNow(access, community.idHex)?.privateChannels.find(({ id }) => bytesToHex(id) === channelIdHex)?.epoch ===
    epoch;
  const rotate = async (removedTargets: readonly Pubkey[]) => {
    const keepRecipients = keepList(control, channelIdHex, access.user.pubkey, candidates, removedTargets);
    await rekeyChannel?.({ channelIdHex, epoch, keepRecipients, removedTargets });
  };
  if (cut.length > 0) {
    if (!rekeyChannel || !isCurrent()) return;
    syncLog('access', `${name}: rotating out ${cut.length} holder(s) the Channel no longer lets in`);
    return rotate(cut);
  }
  if (deliver.length > 0) {
    const views = pastViews(community, channel);
    await deliverKey(access, community, channel, deliver, views);
    const names = handledName(community, channel);
    registerExitReset('access duty', () => handled.clear());
    handled.set(names, new Set([...(handled.get(names) ?? []), ...deliver]));
    syncLog('access', `${name}: delivered the key to ${deliver.length} member(s), with ${views.length} past epoch(s)`);
  }
  if (fresh.length === 0 || !rekeyChannel || !isCurrent()) return;
  syncLog('access', `${name}: a fresh epoch for ${fresh.length} member(s) denied history`);
  await rotate([]);
}

interface PastView {
  readonly epoch: Epoch;
  readonly view: HistoryView;
}

/** Read access to earlier epochs, as far as this account has it. */
function pastViews({ idHex }: Community, { epoch, id, priors }: ChannelKey): PastView[] {
  const own = priors
    .filter((prior) => prior.epoch < epoch)
    .map((prior) => {
      const { convKey, pk } = deriveChannelStreamKey(prior.key, id, prior.epoch);
      return { epoch: prior.epoch, view: { address: pk, convKey: bytesToHex(convKey) } };
    });
  const received = historyViewsOf(idHex, bytesToHex(id) as ChannelId).filter(
    (past) => past.epoch < epoch && !own.some((prior) => prior.epoch === past.epoch),
  );
  return [...own, ...received];
}

async function deliverKey(
  { pool, user }: KeyAccess,
  community: Community,
  { epoch, id, key }: ChannelKey,
  members: readonly Pubkey[],
  views: readonly PastView[],
): Promise<void> {
  const channelIdHex = bytesToHex(id) as ChannelId;
  const timeSecs = nowSeconds();
  const plain = wrapEpochKey(id, epoch, key);
  const blobs = await encryptForMembers(user, members, channelIdHex, epoch, () => plain);
  const rumors: StreamRumor[] = buildAccessDeliveries(
    user.pubkey,
    { scopeIdHex: channelIdHex, epoch, timeSecs },
    members,
    blobs,
  );
  for (const { epoch: past, view } of views.toSorted((a, b) => (a.epoch < b.epoch ? -1 : 1))) {
    const scopeHex = bytesToHex(historyScopeId(id));
    const text = wrapHistoryBlob(id, past, view);
    const copies = await encryptForMembers(user, members, scopeHex, past, () => text);
    for (let start = 0; start < copies.length; start += HISTORY_BLOBS) {
      const part = copies.slice(start, start + HISTORY_BLOBS);
      rumors.push(buildHistoryDelivery(user.pubkey, channelIdHex, past, part, timeSecs));
    }
  }
  const streamKey = accessStreamOf(community, channelIdHex);
  for (const rumor of rumors) {
    if (await sendKeyRumor(pool, community.relays, user.signer, rumor, streamKey)) continue;
    throw new Error('no relay took the delivery');
  }
}

/** The complete rotations to this epoch of a channel's key, under any root. */
async function readChannelRotations(
  pool: KeyAccess['pool'],
  community: Community,
  channelId: Uint8Array,
  epoch: Epoch,
  signal?: AbortSignal,
): Promise<RekeyRotation[]> {
  if (epoch <= 0n) return [];
  const wanted = [{ scopeIdHex: bytesToHex(channelId), newEpoch: epoch }];
  const completeOf = (chunks: readonly RekeyChunk[]) => groupRekeyChunks(chunks).filter(({ complete }) => complete);
  // Stored ones are sufficient, because rotations are long and never change. Members of the channel learn about a
  // competing one anyway.
  const known = completeOf(await storedRekeyChunks(community, wanted));
  if (known.length > 0) return known;
  const keys = community.heldRoots.map(({ key }) => deriveRekeyPseudonymKey(key, channelId, epoch));
  const { rows } = await readRekeyScopes(pool, community, [{ keys }], signal);
  return completeOf(await storedRekeyChunks(community, wanted, rows));
}
