import type { Rumor } from '../contracts/events.ts';
import { dropped, flag, openObject, type ShapeValue, text, where, WRONG } from '../shapes.ts';
import { profileImageImeta, type ImetaInfo } from './imeta.ts';
import { parseNip05 } from './nip05.ts';

/** The prefix of all keys with an `AuthorProfile`. */
export const AUTHORS_KEY = ['author'] as const;
export const authorQueryKey = (pubkey: string) => [...AUTHORS_KEY, pubkey] as const;

/** Known fields with a wrong type are dropped; unknown fields are kept as they are. */
const profileMetadata = openObject({
  name: dropped(text),
  display_name: dropped(text),
  about: dropped(text),
  picture: dropped(text),
  banner: dropped(text),
  website: dropped(text),
  nip05: dropped(where(text, (address) => parseNip05(address) !== undefined)),
  lud06: dropped(text),
  lud16: dropped(text),
  bot: dropped(flag),
});

export type ProfileMetadata = ShapeValue<typeof profileMetadata>;

const profileMetadataSchema = {
  /** Parses the content of a kind 0 event. Throws when it isn't a profile. */
  parse(content: string): ProfileMetadata {
    const metadata = profileMetadata(JSON.parse(content));
    if (metadata === WRONG) throw new TypeError('Expected a profile');
    return metadata;
  },
};

/** What is known about a user; empty if that is nothing. */
export interface AuthorProfile {
  readonly metadata?: ProfileMetadata;
  /** The kind 0 event with this profile. */
  readonly event?: Rumor;
  readonly imeta?: { readonly picture?: ImetaInfo; readonly banner?: ImetaInfo };
}

export function parseAuthorEvent(event: Rumor): AuthorProfile {
  try {
    const metadata = profileMetadataSchema.parse(event.content);
    return { metadata, event, imeta: profileImageImeta(event.tags, metadata) };
  } catch {
    // An invalid profile still shows that the account exists.
    return { event };
  }
}
