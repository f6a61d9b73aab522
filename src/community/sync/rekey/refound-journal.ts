// Founding a community anew takes a while, and the page can be closed at any moment. What is done stands here, so that the
// same device finishes it. Keys are not among it: the device keeps those that it has minted, sealed.
import { type ChannelId, type CommunityId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { REFOUNDINGS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { parseEpoch } from '#src/community/protocol/keys/key-info.ts';
import type { Epoch, Hex64 } from '#src/community/protocol/types.ts';

export interface RefoundJournal {
  /** Decimal texts, like all epochs here. */
  readonly newEpoch: string;
  readonly priorEpoch: string;
  /** The `epochKeyCommitment` of the new root: another one can win the same epoch. */
  readonly newCommit: Hex64;
  readonly recipients: readonly Pubkey[];
  readonly exclude: readonly Pubkey[];
  /** Nobody is added to the recipients any more. */
  readonly onlyKeep?: boolean;
  readonly rotatedAtMs: number;
  /** The private channels that were held at the beginning, with their epochs. */
  readonly channelBase: Readonly<Record<ChannelId, string>>;
  /** Names the list of members, which is the same for every try: members' devices wait for all parts of each. */
  readonly snapshotId: Hex64;
  readonly guestbook?: boolean;
  /** The invite links have been looked after. */
  readonly links?: boolean;
  /** All is done. It is remembered for a while, since somebody else may have founded the same epoch. */
  readonly finished?: boolean;
}

const journals = new KvPrefixMap<RefoundJournal>({ prefix: REFOUNDINGS_PREFIX });

export const refoundJournalReady = (): Promise<void> => journals.ready();
export const subscribeRefoundJournals = journals.subscribe.bind(journals);

export function getRefoundJournal(self: Pubkey, communityId: CommunityId): RefoundJournal | undefined {
  const journal: Partial<RefoundJournal> | undefined = journals.get(journalId(self, communityId));
  const { exclude, newCommit, newEpoch, recipients, snapshotId } = journal ?? {};
  const isWhole =
    parseEpoch(newEpoch) !== undefined &&
    isHex64(newCommit) &&
    isHex64(snapshotId) &&
    Array.isArray(recipients) &&
    Array.isArray(exclude);
  return isWhole ? (journal as RefoundJournal) : undefined;
}

/** Reads it again first: another tab may have gone on with it. */
export async function latestRefoundJournal(
  self: Pubkey,
  communityId: CommunityId,
): Promise<RefoundJournal | undefined> {
  await journals.ready();
  await journals.latest(journalId(self, communityId));
  return getRefoundJournal(self, communityId);
}

/** The communities to which the account has begun to give new keys, and has not ended it. */
export async function listOpenRefoundings(self: Pubkey): Promise<CommunityId[]> {
  await journals.ready();
  return journals.ids().flatMap((id) => {
    const [account, communityId] = id.split(':') as [Pubkey, CommunityId];
    const journal = account === self ? getRefoundJournal(self, communityId) : undefined;
    return journal && !journal.finished ? communityId : [];
  });
}

export const saveRefoundJournal = (self: Pubkey, communityId: CommunityId, journal: RefoundJournal): void =>
  journals.set(journalId(self, communityId), journal);

export const clearRefoundJournal = (self: Pubkey, communityId: CommunityId): void =>
  journals.delete(journalId(self, communityId));

const journalId = (self: Pubkey, communityId: CommunityId): string => `${self}:${communityId}`;

export type RefoundStage =
  /** Keys may be out, but the account's own list does not have them yet. */
  | 'announced'
  /** The community has the new root; something is left to do. */
  | 'unfinished'
  /** Somebody else's root is in force. */
  | 'overtaken'
  | 'finished';

/** Where a founding stands, now that the community is at this root. */
export function refoundStage(
  { finished, newCommit, newEpoch }: Pick<RefoundJournal, 'finished' | 'newCommit' | 'newEpoch'>,
  rootEpoch: Epoch,
  rootCommit: Hex64,
): RefoundStage {
  const epoch = BigInt(newEpoch);
  if (epoch > rootEpoch) return 'announced';
  if (epoch < rootEpoch) return finished ? 'finished' : 'overtaken';
  if (newCommit !== rootCommit) return 'overtaken';
  return finished ? 'finished' : 'unfinished';
}
