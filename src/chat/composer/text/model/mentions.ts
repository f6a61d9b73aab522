import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { splitId } from '#src/core/profiles/distinct-name.ts';
import { visibleName } from '#src/core/profiles/visible-name.ts';

/** The characters of the data part of an npub or nprofile. */
export const BECH32_CHAR = /[02-9ac-hj-np-z]/i;
export const MENTION_REFERENCE = /nostr:(npub1|nprofile1)([02-9ac-hj-np-z]+)/gi;

/** Matches names of more than 40 characters and captures the 39 that are shown. */
const LONG_NAME = /^(.{39}).{2}/su;

const decoded = new BoundedMap<string, Pubkey | ''>(1_000);

export function decodeMentionPubkey(prefix: string, data: string): Pubkey | undefined {
  const id = `${prefix}${data}`.toLowerCase();
  const pubkey = decoded.recall(id, () => {
    const entity = parseNostrId(id);
    return entity?.kind === 'profile' ? entity.pubkey : '';
  });
  return pubkey || undefined;
}

/** All people that the text refers to, without duplicates, including references in code. */
export function mentionedPubkeys(canonical: string): Pubkey[] {
  if (!canonical.includes('nostr:')) return [];
  const pubkeys = Array.from(canonical.matchAll(MENTION_REFERENCE), ([, prefix = '', data = '']) =>
    decodeMentionPubkey(prefix, data),
  );
  return [...new Set(pubkeys.filter((pubkey) => pubkey !== undefined))];
}

/** The text of a mention in the text area. */
export function mentionLabel(name: string | undefined, pubkey: Pubkey): string {
  const clean = name && visibleName(name).replace(/\s+/g, ' ');
  if (clean) {
    const [text, id = ''] = splitId(pubkey, clean);
    const cut = LONG_NAME.exec(text)?.[1];
    return cut ? `@${cut}…${id}` : `@${clean}`;
  }
  const npub = safeNpubEncode(pubkey) ?? pubkey;
  return `@${npub.slice(0, 10)}…${npub.slice(-4)}`;
}
