import { sleep } from '#src/core/clock.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { addEditionBinding } from '#src/community/protocol/editions/build-control-edition.ts';
import { openedOf } from '#src/community/protocol/editions/opened-of.ts';
import type { ControlState, Hex64, StreamRumor } from '#src/community/protocol/types.ts';
import { foldControlFromStore } from '#src/community/sync/control/fold-control.ts';
import { foldControlPlaneExhaustive } from '#src/community/sync/control/fold-whole-control.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { type CommunityAccess, newestControlState } from '../../community-access.ts';
import { changesRoles, checkBansStay, couldLoseBans, planKeptBans } from '../ranked/plan-kept-bans.ts';
import { idsOf, type RankedEdit } from '../ranked/ranked-edit.ts';
import type { EditProgress } from '../switch/ranked-switch.ts';
import { planTenureWrite, tenureRefusedMessage } from '../tenure/plan-tenure-write.ts';

export const EDIT_TEXTS = messageDescriptorMap({
  notReady: { id: 'useRoles.notReady', defaultMessage: 'Not ready.' },
  needsWhole: {
    id: 'useRankedRoles.switchNeedsWhole',
    defaultMessage: "The community couldn't be read in full; try again once the relays answer.",
  },
});

/** How long ordinary changes wait for slow relays. */
const QUICK_READ_MS = 6_000;

export interface EditAccess extends Pick<CommunityAccess, 'pool' | 'user' | 'community'> {
  readonly progress?: EditProgress;
}

/** The data on which a change is planned. */
export interface EditBasis extends RankedEdit {
  /** The hashes of all editions on the relays; `undefined` if they weren't read completely. */
  readonly served?: ReadonlySet<Hex64>;
}

/** Runs changes of a community one after another, because each is planned on the result of the previous one. */
export const runEdit = <Result>({ community }: EditAccess, edit: () => Promise<Result>): Promise<Result> =>
  runSerialByKey(community.idHex, edit);

/** Reads everything from the relays. Required for changes that take away a member's rights. */
export async function readWhole(access: EditAccess): Promise<Required<EditBasis>> {
  const read = await foldControlPlaneExhaustive(access.pool, access.community);
  if (!read) throw new Error(translate(EDIT_TEXTS.needsWhole));
  return { ...basisOf(access, read.folded), served: read.served };
}

/** Reads everything if the relays are fast enough, otherwise uses the stored state. */
export async function readQuickly(access: EditAccess, limitMs = QUICK_READ_MS): Promise<EditBasis> {
  const controller = new AbortController();
  const late = sleep(limitMs, controller.signal).then(() => undefined);
  const read = await Promise.race([foldControlPlaneExhaustive(access.pool, access.community), late]);
  controller.abort();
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

/**
 * Sequential, because later editions may depend on earlier ones. Call this once for each change: if it would end a ban
 * that the user may not keep in force, nothing is published.
 */
export async function publishEditions(access: EditAccess, planned: readonly StreamRumor[]): Promise<void> {
  const { community, pool, progress, user } = access;
  const keptBans = planned.some(changesRoles) ? await keepBans(access, planned) : undefined;
  const rumors = keptBans ? [keptBans, ...planned] : planned;
  progress?.planned(rumors.length);
  for (const rumor of rumors) {
    await publishControlEdition(pool, community, user.signer, rumor);
    progress?.published();
  }
}

/** Returns the list of bans that has to be published before the change, if any. */
async function keepBans(access: EditAccess, planned: readonly StreamRumor[]): Promise<StreamRumor | undefined> {
  const edit = basisOf(access, await newestControlState(access.community));
  if (!couldLoseBans(edit)) return planKeptBans(edit, planned);
  checkBansStay(edit, await foldWith(access, edit, planned));
  return undefined;
}

/** The state to which these editions would lead. */
export function foldWith(
  { community }: EditAccess,
  edit: EditBasis,
  planned: readonly StreamRumor[],
): Promise<ControlState> {
  const { binding } = idsOf(edit);
  const bound = edit.state.rankedRoster ? planned.map((rumor) => addEditionBinding(rumor, binding)) : planned;
  return foldControlFromStore(community, bound.map(openedOf));
}

/** Vouches for the members' editions. Publish the result before a change that takes away their right to them. */
export function planSeals(basis: EditBasis, members: readonly Pubkey[]): readonly StreamRumor[] {
  const { served } = basis;
  if (!served) throw new Error(translate(EDIT_TEXTS.needsWhole));
  const plans = members.map((member) => planTenureWrite(basis, member, { served }));
  if (plans.some(({ kind }) => kind === 'refuse')) throw new Error(tenureRefusedMessage());
  return plans.flatMap((plan) => (plan.kind === 'write' ? plan.rumor : []));
}
