import { parsePubkey } from '#src/core/contracts/ids.ts';
import { ExtensionSigner } from '../signers/extension-signer.ts';
import { newLogin, type LoginRecord } from './login-record.ts';

/** Asks the browser extension who it signs for. */
export async function createExtensionLogin(): Promise<LoginRecord> {
  const pubkey = parsePubkey(await new ExtensionSigner().getPublicKey());
  if (!pubkey) throw new Error('The browser extension returned no public key.');
  return newLogin({ type: 'extension', pubkey, data: null });
}
