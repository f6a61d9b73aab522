// Founding a new root takes a while, and the page may be closed at any time. The journal records the progress, so that
// the device can finish it. It contains no keys; those are stored encrypted elsewhere.
import { type ChannelId, type CommunityId, isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { REFOUNDINGS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { parseEpoch } from '#src/community/protocol/keys/key-info.ts';
import type { Epoch, Hex64 } from '#src/community/protocol/types.ts';

export interface RefoundJournal {
  /** Decimal strings, like all epochs in the journal. */
  readonly newEpoch: string;
  readonly priorEpoch: string;
  /** The `epochKeyCommitment` of the new root, because another root may win this epoch. */
  readonly newCommit: Hex64;
  readonly recipients: readonly Pubkey[];
  readonly exclude: readonly Pubkey[];
  /** Whether no further recipients may be added. */
  readonly onlyKeep?: boolean;
  readonly rotatedAtMs: number;
  /** The private channels held at the start, with their epochs. */
  readonly channelBase: Readonly<Record<ChannelId, string>>;
  /**
   * Id of the guestbook snapshot. The same for every attempt, because members' devices wait for all parts of each
   * snapshot.
   */
  readonly snapshotId: Hex64;
  readonly guestbook?: boolean;
  /** Whether the invite links have been updated. */
  readonly links?: boolean;
  /**
   * Whether everything is complete. Remembered for a while, because another member may have founded a root for the same
   * epoch.
   */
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

/** Loads it again first, because another tab may have continued. */
export async function latestRefoundJournal(
  self: Pubkey,
  communityId: CommunityId,
): Promise<RefoundJournal | undefined> {
  await journals.ready();
  await journals.latest(journalId(self, communityId));
  return getRefoundJournal(self, communityId);
}

/** The communities for which the account has unfinished key changes. */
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
  /** Keys may have been sent, but aren't in the account's own list yet. */
  | 'announced'
  /** The community has the new root, but some steps are missing. */
  | 'unfinished'
  /** Another member's root is in force. */
  | 'overtaken'
  | 'finished';

/** The state of a key change, given the community's current root. */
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
