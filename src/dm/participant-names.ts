import type { ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { profileDisplayName } from '#src/shell/ui/people/display-name.ts';

type ProfileOf = (pubkey: string) => ProfileMetadata | undefined;

export const participantDisplayNames = (pubkeys: readonly string[], profileOf: ProfileOf): string[] =>
  pubkeys.map((pubkey) => profileDisplayName(profileOf(pubkey), pubkey));

export const joinParticipantNames = (names: readonly string[]): string => names.join(', ');

/** All that somebody may type to find a conversation with these people. */
export const conversationSearchText = (pubkeys: readonly string[], profileOf: ProfileOf): string =>
  pubkeys
    .flatMap((pubkey) => {
      const { name, display_name, nip05 } = profileOf(pubkey) ?? {};
      return [name, display_name, nip05, pubkey, safeNpubEncode(pubkey)];
    })
    .flatMap((text) => text?.trim() || [])
    .join(' ');
