import type { Rumor } from '../contracts/events.ts';
import { dropped, flag, openObject, type ShapeValue, text, where, WRONG } from '../shapes.ts';
import { profileImageImeta, type ImetaInfo } from './imeta.ts';
import { parseNip05 } from './nip05.ts';

/** The `AuthorProfile`s of everybody. */
export const AUTHORS_KEY = ['author'] as const;
/** An `AuthorProfile`. */
export const authorQueryKey = (pubkey: string) => [...AUTHORS_KEY, pubkey] as const;

/** Known fields that are not what they should be are left out; others stay as their author wrote them. */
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
  /** Reads the content of a kind 0 event. Throws when it is no profile. */
  parse(content: string): ProfileMetadata {
    const metadata = profileMetadata(JSON.parse(content));
    if (metadata === WRONG) throw new TypeError('Expected a profile');
    return metadata;
  },
};

/** What is known about a person; empty when that is nothing. */
export interface AuthorProfile {
  readonly metadata?: ProfileMetadata;
  /** The kind 0 event that it comes from. */
  readonly event?: Rumor;
  readonly imeta?: { readonly picture?: ImetaInfo; readonly banner?: ImetaInfo };
}

export function parseAuthorEvent(event: Rumor): AuthorProfile {
  try {
    const metadata = profileMetadataSchema.parse(event.content);
    return { metadata, event, imeta: profileImageImeta(event.tags, metadata) };
  } catch {
    // Somebody whose profile can't be read is still somebody.
    return { event };
  }
}
