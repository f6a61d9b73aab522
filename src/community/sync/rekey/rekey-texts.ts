// What people are told when keys can't be changed, or have been.
import type { Cipher } from '#src/core/contracts/signer.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

export const REKEY_TEXTS = messageDescriptorMap({
  notReady: { id: 'useRekey.notReady', defaultMessage: 'Not ready.' },
  dissolved: { id: 'useRekey.dissolved', defaultMessage: 'This community was dissolved.' },
  dissolvedNoAdvance: {
    id: 'useRekey.dissolvedNoAdvance',
    defaultMessage: 'This community was dissolved; no epoch advance past the tombstone is honored.',
  },
  signerCantRotate: {
    id: 'useRekey.signerCantRotate',
    defaultMessage: "This signer can't rotate keys (NIP-44 unsupported).",
  },
  noRelayAcceptedChannelRotation: {
    id: 'useRekey.noRelayAcceptedChannelRotation',
    defaultMessage: 'No relay accepted the #{channel} channel key rotation.',
  },
  noRelayAcceptedRotation: {
    id: 'useRekey.noRelayAcceptedRotation',
    defaultMessage: 'No relay accepted the key rotation.',
  },
  noPermission: {
    id: 'useRekey.noPermission',
    defaultMessage: "You don't have permission to rotate this community's keys.",
  },
  stateUnreachable: {
    id: 'useRekey.stateUnreachable',
    defaultMessage: "Part of the community's state isn't reachable right now; rotation aborted so nothing is lost.",
  },
});

/** The encryption from member to member, without which no key can be handed over. */
export function requireCipher({ signer }: SignedInUser): Cipher {
  if (!signer.nip44) throw new Error(translate(REKEY_TEXTS.signerCantRotate));
  return signer.nip44;
}
