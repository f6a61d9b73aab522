import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { plainLetters } from '#src/core/plain-letters.ts';
import { buildRoleMentionTags, type NamedRole } from '../../timeline/fold/role-mention-tags.ts';
import type { ProfileCandidate } from './profile-match.ts';

export interface NamedText {
  readonly content: string;
  readonly tags: string[][];
}

const TYPED_NAME = /(?<=^|\s)@([\p{L}\p{N}_-]+)/gu;

/**
 * Turns names that were typed in full into mentions, for users who were faster than the suggestions. Returns
 * `undefined` if a name matches nobody or several people.
 */
export function mentionTypedNames(
  text: string,
  people: readonly Pick<ProfileCandidate, 'pubkey' | 'metadata'>[],
  roles: readonly NamedRole[],
): NamedText | undefined {
  let isUnknown = false;
  const content = text.replace(TYPED_NAME, (typed, name: string, at: number) => {
    if (name === 'everyone' || roles.some((role) => role.name && text.startsWith(`@${role.name}`, at))) return typed;
    const wanted = plainLetters(name);
    const isNamed = (each = '') => plainLetters(each) === wanted;
    const found = people.filter(({ metadata }) => isNamed(metadata.name) || isNamed(metadata.display_name));
    const reference = found.length === 1 && safeNpubEncode(found[0]!.pubkey);
    isUnknown ||= !reference;
    return reference ? `nostr:${reference}` : typed;
  });
  if (isUnknown) return undefined;
  return { content, tags: buildRoleMentionTags(text, roles, new Set(roles.map(({ id }) => id))) };
}
