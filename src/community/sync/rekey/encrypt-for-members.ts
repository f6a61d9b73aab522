import type { SignedInUser } from '#src/core/contracts/account.ts';
import { bytesToBase64 } from '#src/core/base64.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { mapAbreast } from '#src/core/relay/in-slices.ts';
import { recipientLocator } from '#src/community/protocol/blobs/key-blobs.ts';
import type { RekeyBlob } from '#src/community/protocol/blobs/rekey-content.ts';
import { isValidXOnlyKey } from '#src/community/protocol/guestbook/admitted-rumors.ts';
import type { Epoch, Hex64 } from '#src/community/protocol/types.ts';
import { requireCipher } from './rekey-texts.ts';

/** Remote signers can process several requests concurrently. */
const ASKED_ABREAST = 4;

/** Encrypts a copy of a key for each member. Others can neither decrypt it nor see whose it is. */
export function encryptForMembers(
  user: SignedInUser,
  members: readonly Pubkey[],
  scopeHex: Hex64,
  epoch: Epoch,
  /** Returns the key as bytes or in encoded form. */
  keyFor: (member: Pubkey) => Uint8Array | string,
  onProgress?: (done: number) => void,
): Promise<RekeyBlob[]> {
  const cipher = requireCipher(user);
  let done = 0;
  return mapAbreast(members, ASKED_ABREAST, async (member) => {
    const key = keyFor(member);
    const text = typeof key === 'string' ? key : bytesToBase64(key);
    // Roles and permissions can name invalid public keys as members. Those get an empty copy, so that the others aren't
    // affected.
    const wrapped = isValidXOnlyKey(member) ? await cipher.encrypt(member, text) : '';
    onProgress?.(++done);
    return { locator: recipientLocator(user.pubkey, member, scopeHex, epoch), wrapped };
  });
}
