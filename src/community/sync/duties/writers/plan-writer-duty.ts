// Plans what a restricted channel needs so that exactly its writers can write. Every device computes the same plan.
import { bytesToHex } from '@noble/hashes/utils.js';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { deliveredTo } from '#src/community/protocol/blobs/access-delivery.ts';
import { wasKickedSince } from '#src/community/protocol/guestbook/guestbook-history.ts';
import type { GuestbookHistory } from '#src/community/protocol/guestbook/types.ts';
import { certifierScopeId, writerScopeId } from '#src/community/protocol/keys/entity-ids.ts';
import { parseHex32 } from '#src/community/protocol/keys/key-info.ts';
import { managesWriters } from '#src/community/protocol/roster/may-send-in-channel.ts';
import { canActOnMember } from '#src/community/protocol/roster/outranks.ts';
import { PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { AccessDelivery, ControlState, Epoch, WriterLog } from '#src/community/protocol/types.ts';
import { isValidWriterCertificate } from '#src/community/protocol/writers/writer-certificate.ts';
import {
  certifierOf,
  currentWriter,
  currentWriterNaming,
  hasActiveWriter,
  previousWriterEpoch,
  wasWriterStopped,
  writerEpochStart,
  writerNamedBy,
  writerSpans,
} from '#src/community/protocol/writers/writer-log.ts';
import { writerStanding } from './writer-standing.ts';

const PATIENCE_MS = 600_000;

/** The reasons for managers to intervene. After an intervention, each has a cooldown. */
export type DutyLane =
  /** The log belongs to an older root or doesn't match the channel's permissions. */
  | 'move'
  /** A former manager can still certify writers. */
  | 'certifier'
  | `cut:${Pubkey}`
  /** A manager who may write has been waiting too long for the key. */
  | 'starved'
  | 'unserved'
  /** The last attempt couldn't read enough. */
  | 'retry';

export type BackstopAct =
  /** Starts a writer epoch without these members. */
  | { readonly kind: 'mint'; readonly cut: readonly Pubkey[] }
  | { readonly kind: 'stop'; readonly writer: Pubkey }
  /** Starts a writer epoch for a member who didn't get the key. */
  | { readonly kind: 'restart'; readonly writer: Pubkey };

export interface Handover {
  readonly epoch: number;
  readonly recipients: readonly Pubkey[];
}

/** `handover`: managers who also get the certifier's secret. */
export type WriterDutyPlan =
  | { readonly kind: 'none' }
  | ({ readonly kind: 'deliver'; readonly handover?: Handover } & Handover)
  | ({ readonly kind: 'certifier' } & Handover)
  | {
      readonly kind: 'backstop';
      readonly act: BackstopAct;
      readonly lanes: readonly DutyLane[];
      readonly handover?: Handover;
    };

export interface WriterDutyInput {
  readonly control: ControlState;
  readonly communityId: Uint8Array;
  readonly rootEpoch: Epoch;
  readonly channelIdHex: ChannelId;
  readonly me: Pubkey;
  readonly joined: ReadonlySet<Pubkey>;
  readonly candidates: readonly Pubkey[];
  readonly deliveries: readonly AccessDelivery[];
  /** Whether the account has the writer key of the current epoch, and the secret of its certifier. */
  readonly holdsLive: boolean;
  readonly holdsCertifier: boolean;
  /** Since when the account has been waiting for the key, in milliseconds; far in the future if it isn't. */
  readonly postableSince: number;
  /** Whether the guestbook has been read completely. */
  readonly walked: boolean;
  readonly history?: GuestbookHistory;
  readonly nowMs: number;
  readonly due: (lane: DutyLane) => boolean;
  /** Members to whom this device has already sent keys in the current epoch. */
  readonly sentWriter: ReadonlySet<Pubkey>;
  readonly sentCertifier: ReadonlySet<Pubkey>;
}

const NONE = { kind: 'none' } as const;

export function planWriterDuty(input: WriterDutyInput): WriterDutyPlan {
  const { candidates, channelIdHex, control, due, history, me, nowMs, postableSince, rootEpoch, walked } = input;
  const log = control.writers?.get(channelIdHex);
  const standing = writerStanding(control, channelIdHex, input.joined);
  const { isRestricted, manages, writes } = standing;
  const isActive = log !== undefined && hasActiveWriter(log);
  const last = log && currentWriterNaming(log);
  const current = log && currentWriter(log);
  const isManager = managesWriters(control, me);

  const lags =
    (last !== undefined && BigInt(last.root) < rootEpoch) ||
    (log !== undefined && current !== undefined && certifierOf(log, current.epoch) === undefined);
  if (isManager && due('move') && ((isRestricted && lags) || isRestricted !== isActive)) {
    return { kind: 'backstop', act: { kind: 'mint', cut: [] }, lanes: ['move'] };
  }
  if (!log || !last || !current || !isRestricted || BigInt(last.root) < rootEpoch) return NONE;

  const { epoch } = current;
  const served = servedWriters(input, log);
  let handover: Handover | undefined;
  if (isManager) {
    const holders = certifierHolders(input, log, epoch);
    if (walked && due('certifier') && [...holders].some((member) => member !== me && !manages(member))) {
      return { kind: 'backstop', act: { kind: 'mint', cut: [] }, lanes: ['certifier'] };
    }
    const cut = walked ? writersToCut(input, log, epoch, standing, served.certifiedAt(epoch)) : [];
    const [first] = cut;
    if (first) {
      const act: BackstopAct = cut.length === 1 ? { kind: 'stop', writer: first } : { kind: 'mint', cut };
      return { kind: 'backstop', act, lanes: cut.map((member): DutyLane => `cut:${member}`) };
    }
    if (input.holdsCertifier) {
      const recipients = candidates.filter(
        (member) => member !== me && manages(member) && !holders.has(member) && !input.sentCertifier.has(member),
      );
      if (recipients.length > 0) handover = { epoch, recipients };
    }
    const isStarving = isActive && writes(me) && !input.holdsLive;
    if (isStarving && nowMs - Math.max(last.at, postableSince) > PATIENCE_MS && due('starved')) {
      return withHandover({ kind: 'backstop', act: { kind: 'mint', cut: [] }, lanes: ['starved'] }, handover);
    }
  }
  if (!input.holdsCertifier && !isManager) return NONE;

  const leftOut = served.leftOutOfMint(epoch);
  const hasKey = served.servedAt(epoch);
  const startMs = writerEpochStart(log, epoch) ?? 0;
  const wasKicked = (member: Pubkey) => history !== undefined && wasKickedSince(history, member, startMs);
  const isStopped = (member: Pubkey) => wasWriterStopped(log, epoch, member, nowMs);
  const needing = candidates.filter(
    (member) =>
      member !== me &&
      (writes(member) || manages(member)) &&
      !isStopped(member) &&
      !wasKicked(member) &&
      !input.sentWriter.has(member) &&
      !hasKey(member) &&
      !leftOut.has(member),
  );
  const unserved = walked
    ? candidates.find(
        (member) =>
          writes(member) && !manages(member) && (isStopped(member) || leftOut.has(member) || wasKicked(member)),
      )
    : undefined;
  if (unserved && isManager && due('unserved')) {
    const act = { kind: 'restart', writer: unserved } as const;
    return withHandover({ kind: 'backstop', act, lanes: ['unserved'] }, handover);
  }
  if (needing.length === 0) return withHandover(NONE, handover);
  if (input.holdsLive && input.holdsCertifier) {
    return withHandover({ kind: 'deliver', epoch, recipients: needing }, handover);
  }
  if (isManager && nowMs - last.at > PATIENCE_MS && needing.some(writes) && due('unserved')) {
    return withHandover({ kind: 'backstop', act: { kind: 'mint', cut: [] }, lanes: ['unserved'] }, handover);
  }
  return withHandover(NONE, handover);
}

function withHandover(
  plan: Exclude<WriterDutyPlan, { kind: 'certifier' }>,
  handover: Handover | undefined,
): WriterDutyPlan {
  if (!handover) return plan;
  return plan.kind === 'none' ? { kind: 'certifier', ...handover } : { ...plan, handover };
}

/** The members who have received the certifier's secret. */
function certifierHolders(
  { candidates, channelIdHex, control, deliveries }: WriterDutyInput,
  log: WriterLog,
  epoch: number,
): Set<Pubkey> {
  const minter = writerNamedBy(log, epoch);
  const certifier = certifierOf(log, epoch);
  const scope = bytesToHex(certifierScopeId(parseHex32(channelIdHex)));
  const trusted = deliveries.filter(
    ({ deliverer, form, newEpoch, scopeIdHex, writer }) =>
      form === 'access' &&
      scopeIdHex === scope &&
      newEpoch === BigInt(epoch) &&
      writer === certifier &&
      (deliverer === minter || managesWriters(control, deliverer)),
  );
  const known = new Set([...candidates, ...control.banned]);
  const holders = [...known].filter(deliveredTo(trusted));
  return new Set(minter ? [minter, ...holders] : holders);
}

function writersToCut(
  { control, due, me, nowMs }: WriterDutyInput,
  log: WriterLog,
  epoch: number,
  { isBarred, manages }: ReturnType<typeof writerStanding>,
  certified: ReadonlySet<Pubkey>,
): Pubkey[] {
  const { ownerHex, roster } = control;
  return [...certified]
    .filter(
      (member) =>
        member !== me &&
        !manages(member) &&
        !wasWriterStopped(log, epoch, member, nowMs) &&
        isBarred(member) &&
        canActOnMember(roster, me, ownerHex, member, PERMISSIONS.MANAGE_CHANNELS) &&
        due(`cut:${member}`),
    )
    .toSorted();
}

/** Determines from the deliveries who has which writer key. */
function servedWriters(input: WriterDutyInput, log: WriterLog) {
  const { channelIdHex, communityId, control, deliveries } = input;
  const scope = bytesToHex(writerScopeId(parseHex32(channelIdHex)));
  const addressOf = new Map(writerSpans(log).map(({ epoch, pk }) => [BigInt(epoch), pk]));
  const matching = deliveries.filter(
    ({ form, newEpoch, scopeIdHex, writer }) =>
      form === 'access' && scopeIdHex === scope && writer !== undefined && writer === addressOf.get(newEpoch),
  );
  const { manages } = writerStanding(control, channelIdHex, input.joined);
  const at = (epoch: number) => matching.filter(({ newEpoch }) => newEpoch === BigInt(epoch));
  const isVouchedFor = ({ certs }: AccessDelivery, epoch: number, member: Pubkey) =>
    certs.some(
      ([named, signature]) => named === member && isValidWriterCertificate(communityId, log, epoch, member, signature),
    );
  const isMinter = (member: Pubkey, epoch: number) => member === writerNamedBy(log, epoch);

  const certifiedAt = (epoch: number): Set<Pubkey> => {
    const minter = writerNamedBy(log, epoch);
    const vouching = at(epoch).filter(
      ({ deliverer }) => isMinter(deliverer, epoch) || managesWriters(control, deliverer),
    );
    const named = vouching.flatMap((delivery) =>
      delivery.certs.flatMap(([member]) => (isVouchedFor(delivery, epoch, member) ? member : [])),
    );
    return new Set(minter ? [minter, ...named] : named);
  };
  return {
    certifiedAt,
    servedAt: (epoch: number): ((member: Pubkey) => boolean) => {
      const trusted = at(epoch).filter(({ deliverer }) => isMinter(deliverer, epoch) || manages(deliverer));
      const isRecipient = deliveredTo(trusted);
      const isCertified = (member: Pubkey) =>
        certifierOf(log, epoch) === undefined || trusted.some((delivery) => isVouchedFor(delivery, epoch, member));
      return (member) => isRecipient(member) && isCertified(member);
    },
    /** Writers of the previous epoch whom a manager has left out of this one. Empty until all parts have arrived. */
    leftOutOfMint: (epoch: number): ReadonlySet<Pubkey> => {
      const parts = at(epoch).filter(({ deliverer, mint }) => mint !== undefined && isMinter(deliverer, epoch));
      const count = parts.reduce((most, { mint }) => Math.max(most, mint?.[1] ?? 0), 0);
      const isWhole = count > 0 && new Set(parts.map(({ mint }) => mint?.[0])).size >= count;
      const previous = previousWriterEpoch(log);
      if (!isWhole || previous === undefined) return new Set();
      const before = [...certifiedAt(previous)];
      const isAmong = deliveredTo(parts);
      return new Set(before.filter((member) => !isAmong(member)));
    },
  };
}
