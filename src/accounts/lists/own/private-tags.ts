// The private part of a list (NIP-51): tags encrypted by the account to itself, in the event's content.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Cipher, Signer } from '#src/core/contracts/signer.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { isNewerReplaceable, type Edition } from './editions.ts';
import type { ListTag } from './list-tags.ts';

export interface PrivatePart {
  readonly tags: readonly ListTag[];
  /** Whether the decrypted content is a list at all. */
  readonly isList: boolean;
}

const NO_TAGS: PrivatePart = { tags: [], isList: true };

/** The newest decrypted edition by author and kind, because a signer may have to ask the user each time. */
const opened = new Map<string, Edition & { readonly part: Promise<PrivatePart | undefined> }>();

/** `undefined` when it can't be read. Never rejects; `listName` is for the log. */
export async function openPrivateTags(
  event: Rumor | undefined,
  signer: Signer,
  listName: string,
): Promise<PrivatePart | undefined> {
  try {
    return await readPrivateTags(event, signer);
  } catch (error) {
    console.warn(`Failed to decrypt ${listName} private items:`, error);
    return undefined;
  }
}

/**
 * Rejects when decrypting fails, with a `TooLargeError` if the list is too long for the remote signer. `undefined` when
 * the signer doesn't support the encryption.
 */
export function readPrivateTags(event: Rumor | undefined, signer: Signer): Promise<PrivatePart | undefined> {
  if (!event?.content) return Promise.resolve(NO_TAGS);
  const cipher = isNip04(event.content) ? signer.nip04 : signer.nip44;
  if (!cipher) return Promise.resolve(undefined);
  const key = `${event.kind}:${event.pubkey}`;
  const known = opened.get(key);
  if (known?.id === event.id) return known.part;

  const part = decrypt(event, cipher).catch((error: unknown) => {
    if (opened.get(key)?.id === event.id) opened.delete(key);
    throw error;
  });
  if (!known || !isNewerReplaceable(known, event)) {
    opened.set(key, { id: event.id, created_at: event.created_at, part });
    registerExitReset('private list items', clearPrivateListMemo);
  }
  return part;
}

const clearPrivateListMemo = (): void => opened.clear();

/** Older apps encrypted lists with NIP-04. The next edition written here uses NIP-44 if the list fits. */
export const isNip04 = (content: string): boolean => content.includes('?iv=');

async function decrypt({ content, pubkey }: Rumor, cipher: Cipher): Promise<PrivatePart> {
  const value = parseJson(await cipher.decrypt(pubkey, content));
  return Array.isArray(value) ? { tags: value.filter(Array.isArray), isList: true } : { tags: [], isList: false };
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    // The parser's own message quotes the text, which must not get into the log.
    throw new Error('The private items are no JSON');
  }
}
