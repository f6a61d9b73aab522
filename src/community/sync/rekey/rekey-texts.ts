// Messages about key changes.
import type { Cipher } from '#src/core/contracts/signer.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

export const REKEY_TEXTS = messageDescriptorMap({
  notReady: { id: 'useRekey.notReady', defaultMessage: 'Not ready.' },
  dissolved: { id: 'useRekey.dissolved', defaultMessage: 'This community was dissolved.' },
  dissolvedNoAdvance: {
    id: 'useRekey.dissolvedNoAdvance',
    defaultMessage: "This community was dissolved. Its keys can't change any more.",
  },
  signerCantRotate: {
    id: 'useRekey.signerCantRotate',
    defaultMessage: "Your way of signing in can't change keys, since it can't encrypt.",
  },
  noRelayAcceptedChannelRotation: {
    id: 'useRekey.noRelayAcceptedChannelRotation',
    defaultMessage: 'No relay accepted the new key of #{channel}.',
  },
  noRelayAcceptedRotation: {
    id: 'useRekey.noRelayAcceptedRotation',
    defaultMessage: 'No relay accepted the new keys.',
  },
  noPermission: {
    id: 'useRekey.noPermission',
    defaultMessage: "You don't have permission to change this community's keys.",
  },
  rotatedMeanwhile: {
    id: 'useRekey.rotatedMeanwhile',
    defaultMessage: "The community's keys have changed meanwhile. Open it again and retry.",
  },
  stateUnreachable: {
    id: 'useRekey.stateUnreachable',
    defaultMessage: "Part of the community can't be reached right now. The keys stay as they are, so nothing is lost.",
  },
});

/** The signer's encryption, which is needed to send keys. Throws if it isn't available. */
export function requireCipher({ signer }: SignedInUser): Cipher {
  if (!signer.nip44) throw new Error(translate(REKEY_TEXTS.signerCantRotate));
  return signer.nip44;
}
