import { sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ControlState, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type CommunityAccess, newestControlState } from '../../community-access.ts';
import type { RankedEdit } from '../ranked/ranked-edit.ts';
import type { EditProgress } from '../switch/ranked-switch.ts';
import { planTenureWrite, tenureRefusedMessage } from '../tenure/plan-tenure-write.ts';

export const EDIT_TEXTS = messageDescriptorMap({
  notReady: { id: 'useRoles.notReady', defaultMessage: 'Not ready.' },
  needsWhole: {
    id: 'useRankedRoles.switchNeedsWhole',
    defaultMessage: "The community couldn't be read in full; try again once the relays answer.",
  },
});

/** An ordinary change doesn't wait longer for slow relays. */
const QUICK_READ_MS = 6_000;

export interface EditAccess extends Pick<CommunityAccess, 'pool' | 'user' | 'community'> {
  readonly progress?: EditProgress;
}

/** What a change is planned on. */
export interface EditBasis extends RankedEdit {
  /** The hashes of all editions that the relays hold; absent when they weren't read to the end. */
  readonly served?: ReadonlySet<Hex64>;
}

/** One change of a community at a time: each is planned on what the one before has left. */
export const runEdit = <Result>({ community }: EditAccess, edit: () => Promise<Result>): Promise<Result> =>
  runSerialByKey(community.idHex, edit);

/** All that the relays hold. Where somebody loses standing nothing less will do. */
export async function readWhole(access: EditAccess): Promise<Required<EditBasis>> {
  const read = await foldControlPlaneExhaustive(access.pool, access.community);
  if (!read) throw new Error(translate(EDIT_TEXTS.needsWhole));
  return { ...basisOf(access, read.folded), served: read.served };
}

/** The same if the relays are quick, or else what this device knows. */
export async function readQuickly(access: EditAccess, limitMs = QUICK_READ_MS): Promise<EditBasis> {
  const isOver = new AbortController();
  const late = sleep(limitMs, isOver.signal).then(() => undefined);
  const read = await Promise.race([foldControlPlaneExhaustive(access.pool, access.community), late]);
  isOver.abort();
  if (read) return { ...basisOf(access, read.folded), served: read.served };
  const known = await newestControlState(access.community).catch(() => undefined);
  if (!known) throw new Error(translate(EDIT_TEXTS.needsWhole));
  return basisOf(access, known);
}

export const basisOf = ({ community, user }: EditAccess, state: ControlState): EditBasis => ({
  state,
  communityId: community.id,
  actor: user.pubkey,
});

/** One after another, since what comes later can rest on what comes before. */
export async function publishEditions(access: EditAccess, rumors: readonly StreamRumor[]): Promise<void> {
  const { community, pool, progress, user } = access;
  progress?.planned(rumors.length);
  for (const rumor of rumors) {
    await publishControlEdition(pool, community, user.signer, rumor);
    progress?.published();
  }
}

/** Vouches for what the members have decided, before they lose the right to it. Resolves to the editions that do so. */
export async function sealTenure(
  access: EditAccess,
  basis: EditBasis,
  members: readonly Pubkey[],
): Promise<readonly StreamRumor[]> {
  if (!basis.served) throw new Error(translate(EDIT_TEXTS.needsWhole));
  const plans = members.map((member) => planTenureWrite(basis, member, { served: basis.served }));
  if (plans.some(({ kind }) => kind === 'refuse')) throw new Error(tenureRefusedMessage());
  const seals = plans.flatMap((plan) => (plan.kind === 'write' ? plan.rumor : []));
  await publishEditions(access, seals);
  return seals;
}
