import type { SignedInUser } from '#src/core/contracts/account.ts';
import { bytesToBase64 } from '#src/core/base64.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { mapAbreast } from '#src/core/relay/in-slices.ts';
import { recipientLocator } from '#src/community/protocol/blobs/key-blobs.ts';
import type { RekeyBlob } from '#src/community/protocol/blobs/rekey-content.ts';
import { isValidXOnlyKey } from '#src/community/protocol/guestbook/admitted-rumors.ts';
import type { Epoch, Hex64 } from '#src/community/protocol/types.ts';
import { requireCipher } from './rekey-texts.ts';

/** A signer on another device answers several questions at once. */
const ASKED_ABREAST = 4;

/** A copy of a key for each member, which nobody else can open, or tell whose it is. */
export function encryptForMembers(
  user: SignedInUser,
  members: readonly Pubkey[],
  scopeHex: Hex64,
  epoch: Epoch,
  /** As bytes, or as the text that stands for them. */
  keyFor: (member: Pubkey) => Uint8Array | string,
  onProgress?: (done: number) => void,
): Promise<RekeyBlob[]> {
  const cipher = requireCipher(user);
  let done = 0;
  return mapAbreast(members, ASKED_ABREAST, async (member) => {
    const key = keyFor(member);
    const text = typeof key === 'string' ? key : bytesToBase64(key);
    // Roles and permissions can name anything as a member. What is nobody's key gets an empty copy, and holds up no one.
    const wrapped = isValidXOnlyKey(member) ? await cipher.encrypt(member, text) : '';
    onProgress?.(++done);
    return { locator: recipientLocator(user.pubkey, member, scopeHex, epoch), wrapped };
  });
}
