// The users that an account blocks: a list (NIP-51) that other apps write too, with hashtags, words and threads.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { valuesOf, type ListTag } from '../own/list-tags.ts';
import { openPrivateTags } from '../own/private-tags.ts';

export const MUTE_LIST_KIND = 10_000;
const LIST_NAME = 'mute list';

export interface MuteListTags {
  readonly publicTags: readonly (readonly string[])[];
  readonly privateTags: readonly ListTag[];
}

/** Returns `undefined` when there is nothing to change. */
export type MuteListEdit = (tags: MuteListTags) => MuteListTags | undefined;

export const mutedPubkeysOf = ({ publicTags, privateTags }: MuteListTags): string[] => [
  ...new Set([...valuesOf(publicTags, 'p'), ...valuesOf(privateTags, 'p')]),
];

/** Adds the user to the private part, so only the account itself can see whom it blocks. */
export const withBlocked =
  (pubkey: string): MuteListEdit =>
  (tags) =>
    mutedPubkeysOf(tags).includes(pubkey) ? undefined : { ...tags, privateTags: [...tags.privateTags, ['p', pubkey]] };

export const withoutBlocked =
  (pubkey: string): MuteListEdit =>
  (tags) => {
    if (!mutedPubkeysOf(tags).includes(pubkey)) return undefined;
    const isOther = ([name, value]: ListTag) => name !== 'p' || value !== pubkey;
    return { publicTags: tags.publicTags.filter(isOther), privateTags: tags.privateTags.filter(isOther) };
  };

/** If the private part can't be read, the result contains only the public one. */
export async function decryptMuteList(
  event: Rumor | undefined,
  signer: Signer,
): Promise<{ readonly pubkeys: readonly string[]; readonly decryptFailed: boolean }> {
  const part = await openPrivateTags(event, signer, LIST_NAME);
  const tags = { publicTags: event?.tags ?? [], privateTags: part?.tags ?? [] };
  return { pubkeys: mutedPubkeysOf(tags), decryptFailed: !part };
}
