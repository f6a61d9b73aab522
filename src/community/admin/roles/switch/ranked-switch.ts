// Switching a community to ranked roles can take hundreds of editions. They are stored on the device until published,
// so that an interrupted switch can continue.
import type { CommunityId, Pubkey } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { RANKED_SWITCH_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import type { ControlState, StreamRumor } from '#src/community/protocol/types.ts';
import { publishControlEdition } from '#src/community/sync/control/publish-control-edition.ts';
import type { CommunityAccess } from '../../community-access.ts';
import type { RankedLayout } from './plan-ranked-channel-layout.ts';
import { planRankedSwitch } from './plan-ranked-switch.ts';

export interface EditProgress {
  readonly planned: (count: number) => void;
  readonly published: () => void;
}

type SwitchAccess = Pick<CommunityAccess, 'pool' | 'user' | 'community'>;

const journals = new KvPrefixMap<readonly StreamRumor[]>({ prefix: RANKED_SWITCH_PREFIX });

export const rankedSwitchJournalReady = (): Promise<void> => journals.ready();
export const subscribeRankedSwitchJournal = (listener: () => void): Release => journals.subscribe(listener);

/** The editions that still have to be published, in order. */
export const rankedSwitchJournalOf = (viewer: Pubkey, idHex: CommunityId): readonly StreamRumor[] =>
  journals.get(journalId(viewer, idHex)) ?? [];

function saveJournal(viewer: Pubkey, idHex: CommunityId, rumors: readonly StreamRumor[]): void {
  const id = journalId(viewer, idHex);
  if (rumors.length > 0) journals.set(id, rumors);
  else journals.delete(id);
}

const journalId = (viewer: Pubkey, idHex: CommunityId): string => `${viewer}:${idHex}`;

/** `state` must be folded from everything on the relays. Resolves to the channels that stay unchanged. */
export async function startRankedSwitch(
  access: SwitchAccess,
  state: ControlState,
  everyone: bigint,
  progress?: EditProgress,
): Promise<RankedLayout['unfiled']> {
  const { community, user } = access;
  const edit = { state, communityId: community.id, actor: user.pubkey };
  const { rumors, unfiled } = planRankedSwitch(edit, everyone, community.privateChannels);
  await journals.ready();
  saveJournal(user.pubkey, community.idHex, rumors);
  await resumeRankedSwitch(access, progress);
  return unfiled;
}

export async function resumeRankedSwitch(access: SwitchAccess, progress?: EditProgress): Promise<void> {
  const { community, pool, user } = access;
  await journals.ready();
  let left = rankedSwitchJournalOf(user.pubkey, community.idHex);
  progress?.planned(left.length);
  for (let next = left[0]; next; next = left[0]) {
    await publishControlEdition(pool, community, user.signer, next);
    left = left.slice(1);
    saveJournal(user.pubkey, community.idHex, left);
    progress?.published();
  }
}
