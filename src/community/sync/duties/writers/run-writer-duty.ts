// Makes sure that exactly the writers of restricted channels have their writer keys.
import { bytesToHex } from '@noble/hashes/utils.js';
import { nowMs } from '#src/core/clock.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { isSyncStopped } from '#src/core/sync/sync-scheduler.ts';
import { certifierScopeId, writerScopeId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { managesWriters } from '#src/community/protocol/roster/may-send-in-channel.ts';
import type { ControlState, WriterLog } from '#src/community/protocol/types.ts';
import { signWriterCertificate, writerCertDigest } from '#src/community/protocol/writers/writer-certificate.ts';
import { certifierOf, currentWriter, hasActiveWriter } from '#src/community/protocol/writers/writer-log.ts';
import { heldCertifierSecret, heldWriterKey, loadWriterKeys, notePostableSince } from '../../keys/writer-keys.ts';
import { accessDeliveriesOf, readChannelAccessDeliveries } from '../../rekey/read-access-deliveries.ts';
import { joinedMembers, writerCandidates } from '../access-candidates.ts';
import type { DutyContext, DutyView } from '../types.ts';
import { performBackstop } from './perform-backstop.ts';
import { type DutyLane, type Handover, planWriterDuty } from './plan-writer-duty.ts';
import { buildKeyDeliveries, publishWriterDeliveries } from './publish-writer-deliveries.ts';
import { writerStanding } from './writer-standing.ts';

const HOUR_MS = 3_600_000;

/** The cooldown of each reason on this device. */
function cooldownOf(lane: DutyLane): number {
  if (lane === 'retry') return HOUR_MS / 6;
  return lane === 'starved' || lane.startsWith('cut:') ? 6 * HOUR_MS : HOUR_MS;
}

/** When this device last acted for a reason, by community, channel and lane. */
const lastActs = new Map<string, number>();
/**
 * Members to whom this device has sent keys, by community, channel, epoch and type. Their devices may take a while to
 * receive them.
 */
const served = new Map<string, Set<Pubkey>>();

function resetMemory(): void {
  lastActs.clear();
  served.clear();
}

/** Resolves to `false` if it was aborted or couldn't start. */
export async function runWriterDuty(context: DutyContext): Promise<boolean> {
  const { access, now, settledFrom, signal } = context;
  const view = now();
  if (!view?.control.rankedRoster || view.control.incomplete.size > 0 || !access.user.signer.nip44) return false;
  registerExitReset('writer duty', resetMemory);
  await loadWriterKeys(access.secrets);
  const { community, control } = view;
  for (const { channelIdHex, deleted } of control.channels.values()) {
    if (signal.aborted) return false;
    if (deleted || !needsDuty(view, channelIdHex)) continue;
    if (settledFrom && !hasStandingChanged(view, settledFrom, channelIdHex, access.user.pubkey)) continue;
    try {
      await runChannelWriterDuty(context, view, channelIdHex);
    } catch (error) {
      const name = `${community.idHex.slice(0, 8)} #${channelIdHex.slice(0, 8)}`;
      syncLog('writers', `${name}: writer duty failed: ${reasonOf(error)}`);
    }
  }
  return true;
}

function needsDuty({ control, guestbook }: DutyView, channelId: ChannelId): boolean {
  const log = control.writers?.get(channelId);
  const isActive = log !== undefined && hasActiveWriter(log);
  return isActive || writerStanding(control, channelId, joinedMembers(guestbook.members)).isRestricted;
}

/** Whether the change to be followed up affects who writes in this channel. */
function hasStandingChanged(
  { control, guestbook }: DutyView,
  before: ControlState,
  channelId: ChannelId,
  me: Pubkey,
): boolean {
  const joined = joinedMembers(guestbook.members);
  const [old, present] = [before, control].map((state) => writerStanding(state, channelId, joined));
  if (!old || old.isRestricted !== present?.isRestricted) return true;
  const states = [before, control].flatMap((state) => writerCandidates(state, guestbook.members, me));
  return [...new Set([...states, ...control.banned])].some(
    (member) => old.writes(member) !== present.writes(member) || (old.manages(member) && !present.manages(member)),
  );
}

async function runChannelWriterDuty(context: DutyContext, view: DutyView, channelId: ChannelId): Promise<void> {
  const { access, settle, signal } = context;
  const { community, control, guestbook } = view;
  const { idHex, rootEpoch } = community;
  const me = access.user.pubkey;
  const name = `${idHex.slice(0, 8)} #${channelId.slice(0, 8)}`;
  const time = nowMs();
  const log = control.writers?.get(channelId);
  const deliveries = accessDeliveriesOf(await readChannelAccessDeliveries(access.pool, community, [channelId], signal));
  const live = log && heldWriterKey(idHex, log);
  const epoch = (log && currentWriter(log)?.epoch) ?? 0;
  const certifier = log && heldCertifierSecret(idHex, log, epoch);
  const joined = joinedMembers(guestbook.members);
  const standing = writerStanding(control, channelId, joined);
  const isWaiting =
    log !== undefined &&
    hasActiveWriter(log) &&
    standing.isRestricted &&
    managesWriters(control, me) &&
    standing.writes(me) &&
    !live;
  const laneName = (lane: DutyLane) => `${idHex}:${channelId}:${lane}`;
  const due = (lane: DutyLane): boolean => {
    const last = lastActs.get(laneName(lane));
    return settle || last === undefined || time - last > cooldownOf(lane);
  };
  const servedName = (sort: 'writer' | 'certifier') => `${idHex},${channelId},${epoch},${sort}`;
  const plan = planWriterDuty({
    control,
    communityId: community.id,
    rootEpoch,
    channelIdHex: channelId,
    me,
    joined,
    candidates: writerCandidates(control, guestbook.members, me),
    deliveries,
    holdsLive: live !== undefined,
    holdsCertifier: certifier !== undefined,
    postableSince: notePostableSince(access.secrets, idHex, channelId, isWaiting, time),
    walked: guestbook.isWalked,
    history: guestbook.history,
    nowMs: time,
    due,
    sentWriter: served.get(servedName('writer')) ?? new Set(),
    sentCertifier: served.get(servedName('certifier')) ?? new Set(),
  });

  const note = (sort: 'writer' | 'certifier', members: readonly Pubkey[]) =>
    void served.set(servedName(sort), new Set([...(served.get(servedName(sort)) ?? []), ...members]));
  const isHalted = () => signal.aborted || isSyncStopped();
  const handOver = async (handover: Handover) => {
    if (!certifier || !log) return;
    const rumors = await buildCertifierDeliveries(context, log, certifier, handover, time);
    if (isHalted()) return;
    await publishWriterDeliveries(access, community, channelId, rumors);
    note('certifier', handover.recipients);
  };

  if (plan.kind === 'certifier') return handOver(plan);
  if (plan.kind === 'none') return undefined;
  if (plan.handover) await handOver(plan.handover);
  if (plan.kind === 'deliver') {
    if (!live || !certifier) return undefined;
    const { recipients } = plan;
    const certs = new Map(
      recipients.map((member) => [
        member,
        signWriterCertificate(certifier, writerCertDigest(community.id, channelId, plan.epoch, member)),
      ]),
    );
    const scopeIdHex = bytesToHex(writerScopeId(parseHex32(channelId)));
    const delivered = { scopeIdHex, epoch: plan.epoch, timeSecs: Math.floor(time / 1000), writer: live.pk, certs };
    const rumors = await buildKeyDeliveries(access.user, delivered, live.secret, recipients);
    if (isHalted()) return undefined;
    await publishWriterDeliveries(access, community, channelId, rumors);
    note('writer', recipients);
    syncLog('writers', `${name}: handed the writer key to ${recipients.length} writer(s)`);
    return undefined;
  }
  if (!due('retry')) return undefined;
  const outcome = await performBackstop(context, channelId, control, plan.act);
  syncLog('writers', `${name}: backstop ${plan.act.kind}: ${outcome}`);
  // No cooldown if another device has acted; the next run makes a new plan.
  const lanes: readonly DutyLane[] = outcome === 'short' ? ['retry'] : outcome === 'moved' ? [] : plan.lanes;
  for (const lane of lanes) lastActs.set(laneName(lane), nowMs());
}

/** Deliveries of the secret with which managers certify other writers. */
function buildCertifierDeliveries(
  { access }: DutyContext,
  log: WriterLog,
  certifier: Uint8Array,
  { epoch, recipients }: Handover,
  nowMs: number,
) {
  const writer = certifierOf(log, epoch);
  const scopeIdHex = bytesToHex(certifierScopeId(parseHex32(log.channel)));
  const delivered = { scopeIdHex, epoch, timeSecs: Math.floor(nowMs / 1000), ...(writer && { writer }) };
  return buildKeyDeliveries(access.user, delivered, certifier, recipients);
}
