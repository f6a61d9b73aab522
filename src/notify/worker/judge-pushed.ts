import { isTrueOfPeers } from '#src/accounts/lists/follows/known-peers.ts';
import { buildMutedWordMatcher } from '#src/chat/render/text/muted-words.ts';
import { isUserBlocked } from '#src/core/blocklist/blocklist.ts';
import type { NotifyCandidate } from '#src/core/wire/notify-candidates.ts';
import { judgeCandidate, type Surroundings, type Verdict } from '../presenter/judge-candidate.ts';
import type { PolicyStream } from '../push/policy/types.ts';
import type { WorkerKnowledge } from '../push/policy/worker-vault.ts';

/** Applies the rules of an open page, as far as the page has stored the data for them. */
export function judgePushed(
  candidate: NotifyCandidate,
  { notes, policy }: WorkerKnowledge,
  stream: PolicyStream | undefined,
  nowMs: number,
): Verdict {
  const { dmLevels, knownConversations, knownPeers, mutedPeers, self } = policy;
  const mutedPubkeys = new Set<string>(mutedPeers);
  const meant = stream?.answersOnly ? 'answers' : 'mentions';
  const ofChannel = stream?.muted ? 'nothing' : stream?.mentionOnly ? meant : 'all';
  const around: Surroundings = {
    self,
    startSecs: 0,
    nowMs,
    prefs: notes.prefs,
    mutedPubkeys,
    isMutedText: buildMutedWordMatcher(notes.mutedWords ?? []),
    isBlocked: isUserBlocked,
    groupRelays: new Map(Object.entries(notes.groupRelays)),
    joinedAtMs: new Map(stream?.joinedAtMs === undefined ? [] : [[stream.communityId, stream.joinedAtMs]]),
    // The push service watches only groups that may notify.
    channelLevel: () => 'all',
    tavrineChannelLevel: () => ofChannel,
    dmLevel: (conversation) => dmLevels[conversation] ?? (policy.directMessages ? 'all' : 'nothing'),
    isKnownConversation: (conversation) =>
      knownConversations.includes(conversation) ||
      isTrueOfPeers(conversation.split(','), mutedPubkeys, (peer) => knownPeers.includes(peer)),
    getLastRead: () => 0,
    isRoomActive: () => false,
    pastOf: () => undefined,
  };
  return judgeCandidate(candidate, around);
}
