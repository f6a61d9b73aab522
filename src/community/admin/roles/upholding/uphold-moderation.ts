// Before a change of roles that would bring back what moderators have removed, asks the user whether to keep it removed.
// Never keeps it unasked: what a hostile moderator has done should end with their role.
import { sleep } from '#src/core/clock.ts';
import { chunksOf } from '#src/core/chunks-of.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { authorityTag, grantCitation } from '#src/community/protocol/authority.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { ChannelSender } from '#src/community/sync/send/channel-sender.ts';
import { sendChannelMessage } from '#src/community/sync/send/send-channel-message.ts';
import { newestControlState } from '../../community-access.ts';
import { publishGuestbookEntry } from '../../guestbook/publish-guestbook-entry.ts';
import { basisOf, type EditAccess, type EditBasis } from '../edits/run-edit.ts';
import { findRevived, type RevivedModeration } from './find-revived.ts';

export interface RevivedCounts {
  readonly messages: number;
  readonly kicks: number;
  readonly timeouts: number;
}

/** What the community's page provides. */
export interface ModerationKeeper {
  readonly ask: (counts: RevivedCounts) => Promise<boolean>;
  /** For any channel of the community. */
  readonly sender: Omit<ChannelSender, 'channel'>;
}

const keepers = new Map<CommunityId, ModerationKeeper>();

/** Until the release, changes of this community's roles ask this page. */
export function registerModerationKeeper(communityId: CommunityId, keeper: ModerationKeeper): Release {
  keepers.set(communityId, keeper);
  return () => {
    if (keepers.get(communityId) === keeper) keepers.delete(communityId);
  };
}

/** Otherwise, nobody could take the role from a moderator who has deleted enough. */
const LONGEST_MS = 15_000;
/** Keeps the event below 64 KiB, which is the most that many relays accept. */
const MESSAGES_AN_EVENT = 400;

/**
 * Call this before the change, without the community's lock. `change`: returns the state after it, or throws if the user
 * may not make it.
 */
export async function upholdModeration(access: EditAccess, change: (edit: EditBasis) => ControlState): Promise<void> {
  const { community, user } = access;
  const keeper = keepers.get(community.idHex);
  if (!keeper) return;
  try {
    const before = await newestControlState(community);
    const after = change(basisOf(access, before));
    const revived = await inTime(() => findRevived({ community, me: user.pubkey, before, after }));
    if (!revived) return;
    const counts = countsOf(revived);
    if (counts.messages + counts.kicks + counts.timeouts === 0 || !(await keeper.ask(counts))) return;
    await inTime((signal) => signAnew(access, keeper, before, revived, signal));
  } catch (error) {
    // The change itself reports what is wrong with it, and doesn't depend on this.
    syncLog('control', `${community.idHex.slice(0, 8)}: moderation not kept: ${reasonOf(error)}`);
  }
}

/** Resolves to `undefined` if the work takes too long. */
async function inTime<Result>(work: (signal: AbortSignal) => Promise<Result>): Promise<Result | undefined> {
  const end = new AbortController();
  try {
    return await Promise.race([work(end.signal), sleep(LONGEST_MS, end.signal).then(() => undefined)]);
  } finally {
    end.abort();
  }
}

const countsOf = ({ kicks, messages, timeouts }: RevivedModeration): RevivedCounts => ({
  messages: messages.reduce((sum, { ids }) => sum + ids.length, 0),
  kicks: kicks.length,
  timeouts: timeouts.length,
});

/** Kicks and time-outs keep their dates: who has joined again since must not be kicked once more. */
async function signAnew(
  { community, pool, user }: EditAccess,
  { sender }: ModerationKeeper,
  state: ControlState,
  { kicks, messages, timeouts }: RevivedModeration,
  signal: AbortSignal,
): Promise<void> {
  const authority = grantCitation(state, community.id, user.pubkey);
  const publish = (entry: Parameters<typeof publishGuestbookEntry>[3]) =>
    publishGuestbookEntry(pool, community, user, entry);
  const steps = [
    ...kicks.map((kick) => () => publish({ type: 'kick', ...kick, vac: authority })),
    ...timeouts.map((timeout) => () => publish({ type: 'timeout', ...timeout, authority })),
    ...messages.flatMap(({ channel, ids }) =>
      chunksOf(ids, MESSAGES_AN_EVENT).map((some) => () => {
        const extraTags = [...some.map((id) => ['e', id]), ...(authority ? [authorityTag(authority)] : [])];
        const input = { kind: DELETION_KIND, content: '', extraTags, expiration: null, bypassRateLimit: true };
        return sendChannelMessage({ ...sender, state, channel }, input);
      }),
    ),
  ];
  for (const step of steps) {
    if (signal.aborted) return;
    // One that fails doesn't hold up the others.
    await step().catch((error: unknown) => syncLog('control', `not kept: ${reasonOf(error)}`));
  }
}
