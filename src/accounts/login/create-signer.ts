import type { Signer } from '#src/core/contracts/signer.ts';
import { VaultError } from '#src/core/vault/vault-error.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { PageExtension } from '../signers/extension-signer.ts';
import { isRemoteSignerConnected, OutsideSigner } from '../signers/outside-signer.ts';
import { PowCachingSigner } from '../signers/pow-caching-signer.ts';
import { NsecSigner, SecretKeySigner } from '../signers/secret-key-signer.ts';
import { SignerSilentError } from '../signers/signer-silence.ts';
import { withSignerNudge, type SignerNudgeOptions } from '../signers/signer-with-nudge.ts';
import { openLoginKey, type KeyLogin, type LoginRecord } from './login-record.ts';

/** Slightly longer than a remote signer may take to sign, so that its own error comes first. */
const APPROVAL_TIMEOUT_MS = 310_000;

const KEY_MESSAGES = messageDescriptorMap({
  locked: {
    id: 'createSigner.keyLocked',
    defaultMessage: 'This device keeps your key locked at the moment. Unlock its password store, then try again.',
  },
  unavailable: {
    id: 'createSigner.keyUnavailable',
    defaultMessage:
      'This browser can’t open its storage, which holds your key. Free some space or restart the browser, then try again.',
  },
  unreadable: {
    id: 'createSigner.keyUnreadable',
    defaultMessage: 'This device can’t read your key any more. Log out, then log in with your key again.',
  },
});

/** The plain signer of a login. Nothing is decrypted or connected before its first use. */
export function createSigner(login: LoginRecord): Signer {
  switch (login.type) {
    case 'nsec':
      return new NsecSigner(() => openKey(login));
    case 'bunker': {
      const clientSigner = new SecretKeySigner(() => openKey(login));
      return new OutsideSigner(({ openRemoteSigner }) => openRemoteSigner(login.data, clientSigner, login.pubkey));
    }
    case 'extension':
      return new OutsideSigner(({ openExtension }) => openExtension(), extensionOffers);
    case 'x-android-signer':
      return new OutsideSigner(({ openSignerApp }) => openSignerApp(login.data.packageName, login.pubkey));
  }
}

/** Until the extension has loaded, assume that it supports everything. */
function extensionOffers(cipher: 'nip04' | 'nip44'): boolean {
  const { nostr: extension } = globalThis as { nostr?: PageExtension };
  return !extension || extension[cipher] !== undefined;
}

/** The signer that the app uses, with proof of work, decrypt cache, time-out and a notice when approval takes long. */
export const createUserSigner = (login: LoginRecord): Signer =>
  withSignerNudge(new PowCachingSigner(createSigner(login), login.pubkey), nudgeOptions(login));

function nudgeOptions(login: LoginRecord): SignerNudgeOptions {
  if (login.type === 'x-android-signer') return { hardTimeoutMs: APPROVAL_TIMEOUT_MS };
  if (login.type !== 'bunker') return {};
  return {
    isConnected: () => isRemoteSignerConnected(login.data),
    remote: true,
    signerRelays: login.data.relays,
    hardTimeoutMs: APPROVAL_TIMEOUT_MS,
  };
}

/** Rejects with a message for the user. */
export async function openKey(login: KeyLogin): Promise<Uint8Array> {
  try {
    return await openLoginKey(login);
  } catch (cause) {
    const code = cause instanceof VaultError ? cause.code : 'unreadable';
    const message = translate(KEY_MESSAGES[code]);
    // A temporary failure must not look like a lost key: the user might log out and really lose it.
    throw code === 'unreadable' ? new Error(message, { cause }) : new SignerSilentError(message, { cause });
  }
}
