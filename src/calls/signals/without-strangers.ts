import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { MediaIdentity } from '../types.ts';
import { claimedAuthor, type VoicePresent, type VoiceRoster } from './presence.ts';

interface Known {
  readonly isMember: (pubkey: Pubkey) => boolean;
  readonly isInRoom: (identity: MediaIdentity) => boolean;
}

/**
 * Leaves out people of whom nothing but signals is known, because anybody with the channel's key can invent any number of
 * them. All claims still count, but those of members come before others that are as early.
 */
export function withoutStrangers(roster: VoiceRoster, { isInRoom, isMember }: Known): VoiceRoster {
  const claims: VoiceRoster['claims'] = {
    has: (identity) => roster.claims.has(identity),
    get(identity) {
      const authors = roster.claims.get(identity);
      const members = authors?.filter(isMember) ?? [];
      return members.length > 0 ? members : authors;
    },
  };
  const isHere = ({ author, identity }: VoicePresent) =>
    isInRoom(identity) && claimedAuthor({ claims }, identity) === author;
  return {
    present: roster.present.filter((member) => isMember(member.author) || isHere(member)),
    otherTransport: roster.otherTransport.filter(({ author }) => isMember(author)),
    claims,
  };
}
