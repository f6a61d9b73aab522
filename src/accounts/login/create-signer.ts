import type { Signer } from '#src/core/contracts/signer.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { VaultError } from '#src/core/vault/vault-error.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { AndroidSigner } from '../signers/android-signer.ts';
import { getBunkerTransport } from '../signers/bunker-transports.ts';
import { ExtensionSigner } from '../signers/extension-signer.ts';
import { Nip46Client } from '../signers/nip46-client.ts';
import { PowCachingSigner } from '../signers/pow-caching-signer.ts';
import { NsecSigner, SecretKeySigner } from '../signers/secret-key-signer.ts';
import { withSignerNudge, type SignerNudgeOptions } from '../signers/signer-with-nudge.ts';
import { openLoginKey, type KeyLogin, type LoginRecord } from './login-record.ts';

/** A little longer than a remote signer may take to sign, so that its own failure is heard first. */
const APPROVAL_TIMEOUT_MS = 310_000;

const KEY_MESSAGES = messageDescriptorMap({
  locked: {
    id: 'createSigner.keyLocked',
    defaultMessage: 'This device keeps your key locked at the moment. Unlock its password store, then try again.',
  },
  unreadable: {
    id: 'createSigner.keyUnreadable',
    defaultMessage: 'This device can’t read your key any more. Log out, then log in with your key again.',
  },
});

/** The signer of a login as it is. Nothing is opened or connected before its first use. */
export function createSigner(login: LoginRecord): Signer {
  switch (login.type) {
    case 'nsec':
      return new NsecSigner(() => openKey(login));
    case 'bunker': {
      const { bunkerPubkey, relays } = login.data;
      syncLog('nip46', `building the app-wide bunker signer (login ${login.id.slice(0, 8)})`);
      const clientSigner = new SecretKeySigner(() => openKey(login));
      return new Nip46Client({ transport: getBunkerTransport(bunkerPubkey, relays), bunkerPubkey, clientSigner });
    }
    case 'extension':
      return new ExtensionSigner();
    case 'x-android-signer':
      return new AndroidSigner(login.data.packageName, login.pubkey);
  }
}

/** With proof of work, decrypt cache, time-out and notice: what the program works with. */
export const createUserSigner = (login: LoginRecord): Signer =>
  withSignerNudge(new PowCachingSigner(createSigner(login), login.pubkey), nudgeOptions(login));

function nudgeOptions(login: LoginRecord): SignerNudgeOptions {
  if (login.type === 'x-android-signer') return { hardTimeoutMs: APPROVAL_TIMEOUT_MS };
  if (login.type !== 'bunker') return {};
  const { bunkerPubkey, relays } = login.data;
  return {
    isConnected: () => getBunkerTransport(bunkerPubkey, relays).isConnected,
    remote: true,
    signerRelays: relays,
    hardTimeoutMs: APPROVAL_TIMEOUT_MS,
  };
}

async function openKey(login: KeyLogin): Promise<Uint8Array> {
  try {
    return await openLoginKey(login);
  } catch (cause) {
    const isLocked = cause instanceof VaultError && cause.code === 'locked';
    throw new Error(translate(isLocked ? KEY_MESSAGES.locked : KEY_MESSAGES.unreadable), { cause });
  }
}
