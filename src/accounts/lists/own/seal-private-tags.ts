import { utf8ToBytes } from '@noble/hashes/utils.js';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { TooLargeError } from '#src/core/contracts/errors.ts';
import { MAX_TEXT_BYTES } from '#src/core/nostr/nip44.ts';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ListTag } from './list-tags.ts';
import { isNip04 } from './private-tags.ts';

/**
 * Encrypts the tags as an event's content. Rejects with `noNip44` when the signer can't encrypt, and with a
 * `TooLargeError` when there are too many. `former` is the content that this one replaces.
 */
export async function sealPrivateTags(
  tags: readonly ListTag[],
  { pubkey, signer }: SignedInUser,
  noNip44: MessageDescriptor,
  former = '',
): Promise<string> {
  if (!signer.nip44) throw new Error(translate(noNip44));
  const text = JSON.stringify(tags);
  if (utf8ToBytes(text).length <= MAX_TEXT_BYTES) return signer.nip44.encrypt(pubkey, text);
  // NIP-04 has no limit. Otherwise, nothing could be removed from a long list.
  if (isNip04(former) && signer.nip04) return signer.nip04.encrypt(pubkey, text);
  throw new TooLargeError('relays', `${tags.length} private items are too many`);
}
