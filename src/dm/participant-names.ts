import type { ProfileMetadata } from '#src/core/profiles/author-profile.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';

type ProfileOf = (pubkey: string) => ProfileMetadata | undefined;

const MAX_NAMED = 5;

/**
 * The participants whose names make up the conversation's name. Limited, because anyone can write to hundreds of people
 * at once.
 */
export const namedParticipants = <Person>(people: readonly Person[]): readonly Person[] => people.slice(0, MAX_NAMED);

/** `names` are the names of the `namedParticipants`. */
export function joinParticipantNames(names: readonly string[], peopleCount: number): string {
  const unnamed = peopleCount - names.length;
  return names.join(', ') + (unnamed > 0 ? ` +${unnamed}` : '');
}

/** All names and NIP-05 addresses of these users, as one text. */
export const participantTexts = (pubkeys: readonly string[], profileOf: ProfileOf): string =>
  pubkeys
    .flatMap((pubkey) => {
      const { name, display_name, nip05 } = profileOf(pubkey) ?? {};
      return [name, display_name, nip05];
    })
    .flatMap((text) => text?.trim() || [])
    .join(' ');

export const participantKeys = (pubkeys: readonly string[]): string =>
  pubkeys.flatMap((pubkey) => [pubkey, safeNpubEncode(pubkey) ?? []]).join(' ');
