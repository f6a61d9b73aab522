import type { LeveledCommunitySub } from '../../config/types.ts';
import type { PolicyStream, WorkerNotes } from './types.ts';

/** One entry per address, with the rules of its channel. */
export const policyStreams = (subs: readonly LeveledCommunitySub[]): PolicyStream[] =>
  subs.flatMap((sub) =>
    sub.streams.map((stream) => ({
      ...stream,
      communityId: sub.communityId,
      channelId: sub.channelId,
      banned: sub.banned,
      mentionEveryoneAuthors: sub.mentionEveryoneAuthors,
      mentionEveryoneAnyone: sub.mentionEveryoneAnyone,
      roleMentions: sub.roleMentions,
      roleMentionAuthors: sub.roleMentionAuthors,
      clockOffsetMs: sub.clockOffsetMs,
      sendDenied: sub.sendDenied,
      postAuthors: sub.postAuthors,
      timeouts: sub.timeouts,
      nicknames: sub.nicknames,
      joinedAtMs: sub.joinedAtMs,
      mentionOnly: sub.mentionOnly,
      muted: sub.muted,
      answersOnly: sub.answersOnly,
    })),
  );

export const roomNamesOf = (subs: readonly LeveledCommunitySub[]): WorkerNotes['rooms'] =>
  Object.fromEntries(
    subs.map(({ channelId, channelName, communityName }) => [
      channelId,
      { community: communityName, channel: channelName },
    ]),
  );
