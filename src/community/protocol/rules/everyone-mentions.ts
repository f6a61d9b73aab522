// "@everyone" notifies all members if its author has the permission. Only the community-wide permission counts, not
// those of the channel.
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import { hasCommunityPermission } from '../roster/member-permissions.ts';
import { holdsAll, PERMISSIONS } from '../roster/permissions.ts';
import type { Roster } from '../types.ts';
import { everyoneMentioners } from './role-mentions.ts';

/** Matches "@everyone" on its own, not as part of a longer name. Captures the preceding character. */
const EVERYONE_MENTION_PATTERN = /(^|[^\p{L}\p{N}_@])@everyone(?![\p{L}\p{N}_])/u;

export const mentionsEveryone = (text: string): boolean => EVERYONE_MENTION_PATTERN.test(text);

export const mayMentionEveryone = (text: string, roster: Roster, owner: Pubkey, author: Pubkey): boolean =>
  mentionsEveryone(text) && hasCommunityPermission(roster, author, owner, PERMISSIONS.MENTION_EVERYONE);

export const everyoneMayMentionAll = ({ everyone = 0n }: Roster): boolean =>
  holdsAll(everyone, PERMISSIONS.MENTION_EVERYONE);

/** The authors whose "@everyone" mentions have to be searched for in these channels. */
export const everyoneMentionAuthors = (roster: Roster, owner: Pubkey, channelIds: readonly ChannelId[]): Pubkey[] =>
  channelIds.length > 0 ? everyoneMentioners(roster, owner) : [];
