// If only staff can write a community's settings, new staff members get the key for that with their role.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Cipher } from '#src/core/contracts/signer.ts';
import { base64ToBytes, bytesToBase64 } from '#src/core/base64.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { decodeControlWrap, encodeControlWrap } from '#src/community/protocol/blobs/key-blobs.ts';
import { deriveControlSignerKey } from '#src/community/protocol/keys/stream-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';

const TEXTS = messageDescriptorMap({
  noStaffKey: {
    id: 'useRoles.noStaffKey',
    defaultMessage: "This device doesn't have the staff's key yet, so you can't add staff. Try again later.",
  },
  staffKeyCorrupt: {
    id: 'useRoles.staffKeyCorrupt',
    defaultMessage: "The staff's key on this device is damaged. Wait until it has come again before you add staff.",
  },
  signerCantDeliverStaffKey: {
    id: 'useRoles.signerCantDeliverStaffKey',
    defaultMessage: "Your way of signing in can't add staff, since it can't encrypt.",
  },
});

type StaffKeys = Pick<Community, 'id' | 'rootEpoch' | 'controlPk' | 'controlRoot'>;

/** The encrypted key for a member whose roles make them a manager. `undefined` if everyone can write. */
export async function staffKeyWrapFor(
  { controlPk, controlRoot, id, rootEpoch }: StaffKeys,
  isForManager: boolean,
  nip44: Cipher | undefined,
  member: Pubkey,
): Promise<string | undefined> {
  if (!controlPk || !isForManager) return undefined;
  if (!controlRoot) throw new Error(translate(TEXTS.noStaffKey));
  if (deriveControlSignerKey(controlRoot, id, rootEpoch).pk !== controlPk) {
    throw new Error(translate(TEXTS.staffKeyCorrupt));
  }
  if (!nip44) throw new Error(translate(TEXTS.signerCantDeliverStaffKey));
  return nip44.encrypt(member, bytesToBase64(encodeControlWrap(rootEpoch, controlRoot)));
}

/** The key from a grant; `undefined` if it is damaged or for another epoch. */
export async function openStaffKeyWrap(
  { controlPk, id, rootEpoch }: StaffKeys,
  wrap: string,
  author: Pubkey,
  nip44: Cipher,
): Promise<Uint8Array | undefined> {
  try {
    // The key is only stored encrypted, in the community list.
    const text = await nip44.decrypt(author, wrap, { cache: false });
    const { controlRoot, epoch } = decodeControlWrap(base64ToBytes(text));
    const fits = epoch === rootEpoch && deriveControlSignerKey(controlRoot, id, epoch).pk === controlPk;
    return fits ? controlRoot : undefined;
  } catch {
    return undefined; // the grant's author may have written arbitrary data
  }
}
