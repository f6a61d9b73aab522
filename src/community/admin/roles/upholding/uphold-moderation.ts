// Before a change of roles that would bring back what moderators have removed, asks the user whether to keep it removed.
// Never keeps it unasked: what a hostile moderator has done should end with their role.
import { sleep } from '#src/core/clock.ts';
import { chunksOf } from '#src/core/chunks-of.ts';
import type { CommunityId } from '#src/core/contracts/ids.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { runSerialByKey } from '#src/core/run-serial-by-key.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { authorityTag, grantCitation } from '#src/community/protocol/authority.ts';
import { isSame } from '#src/community/protocol/fold/fold-memo.ts';
import type { ControlState } from '#src/community/protocol/types.ts';
import type { ChannelSender } from '#src/community/sync/send/channel-sender.ts';
import { sendChannelMessage } from '#src/community/sync/send/send-channel-message.ts';
import { newestControlState } from '../../community-access.ts';
import { publishGuestbookEntry } from '../../guestbook/publish-guestbook-entry.ts';
import { basisOf, EDIT_TEXTS, type EditAccess, type EditBasis, runEdit } from '../edits/run-edit.ts';
import { findRevived, type RevivedModeration } from './find-revived.ts';

const TEXTS = messageDescriptorMap({
  cancelled: { id: 'moderationQuestion.cancelled', defaultMessage: 'You cancelled this change.' },
  outdated: {
    id: 'moderationQuestion.outdated',
    defaultMessage: 'Someone else has changed the roles or permissions meanwhile. Check your change and try again.',
  },
});

export interface RevivedCounts {
  readonly messages: number;
  readonly kicks: number;
  readonly timeouts: number;
}

/** What the community's page provides. */
export interface ModerationKeeper {
  /** Resolves to `undefined` if the user doesn't want to make the change after all. */
  readonly ask: (counts: RevivedCounts) => Promise<'keep' | 'undo' | undefined>;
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
const KEEPER_POLL_MS = 100;
/** Keeps the event below 64 KiB, which is the most that many relays accept. */
const MESSAGES_AN_EVENT = 400;

/** Returns the state after a change, or throws if the user may not make it. */
type Preview = (edit: EditBasis) => ControlState | Promise<ControlState>;

/** Makes a change of members' rights while no other change of the community is made. See `askAndChange`. */
export const changeRights = <Result>(
  access: EditAccess,
  preview: Preview,
  change: () => Promise<Result>,
): Promise<Result> => askAndChange(access, preview, () => runEdit(access, change));

/**
 * Makes a change after asking what should happen to the moderation that it would undo. Rejects if the user cancels the
 * change. These changes of a community wait for each other, because two can undo together what neither undoes alone.
 * Kicks and bans don't ask, so that nothing can hold them up.
 */
export const askAndChange = <Result>(
  access: EditAccess,
  preview: Preview,
  change: () => Promise<Result>,
): Promise<Result> =>
  runSerialByKey(`rights ${access.community.idHex}`, async () => {
    await upholdModeration(access, preview);
    return change();
  });

async function upholdModeration(access: EditAccess, preview: Preview): Promise<void> {
  const found = await previewChange(access, preview);
  if (!found) return;
  const { before, revived } = found;
  // Missing if the user has left the page meanwhile.
  const keeper = await inTime((signal) => keeperOf(access.community.idHex, signal));
  if (!keeper) throw new Error(translate(EDIT_TEXTS.notReady));
  const answer = await keeper.ask(countsOf(revived));
  if (!answer) throw new Error(translate(TEXTS.cancelled));
  // The change was made for the old ones, and could restore a right that has just been revoked.
  const { roster } = await newestControlState(access.community);
  if (!isSame(roster, before.roster)) throw new Error(translate(TEXTS.outdated));
  // With a slow signer or relay, this continues after the change.
  if (answer === 'keep') await inTime(() => signAnew(access, keeper, before, revived));
}

/** Waits for it, because the page may still be loading the question. */
async function keeperOf(communityId: CommunityId, signal: AbortSignal): Promise<ModerationKeeper | undefined> {
  while (!keepers.has(communityId) && !signal.aborted) await sleep(KEEPER_POLL_MS, signal);
  return keepers.get(communityId);
}

/** Resolves to `undefined` if the change brings nothing back. */
async function previewChange(access: EditAccess, preview: Preview) {
  const { community, user } = access;
  try {
    const before = await newestControlState(community);
    const after = await preview(basisOf(access, before));
    const revived = await inTime(() => findRevived({ community, me: user.pubkey, before, after }));
    return revived && Object.values(countsOf(revived)).some((count) => count > 0) ? { before, revived } : undefined;
  } catch (error) {
    // The change itself reports what is wrong with it, and doesn't depend on this.
    syncLog('control', `${community.idHex.slice(0, 8)}: moderation not kept: ${reasonOf(error)}`);
    return undefined;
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
    // One that fails doesn't hold up the others.
    await step().catch((error: unknown) => syncLog('control', `not kept: ${reasonOf(error)}`));
  }
}
