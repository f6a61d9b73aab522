import { parsePubkey } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import { ExtensionSigner } from '../signers/extension-signer.ts';
import { newLogin, type LoginRecord } from './login-record.ts';

const NO_ACCOUNT = {
  id: 'extensionSigner.noAccount',
  defaultMessage: 'Your browser extension has no account to log in with. Choose one there, then try again.',
};

/** Creates a login for the account of the browser extension. */
export async function createExtensionLogin(): Promise<LoginRecord> {
  const pubkey = parsePubkey(await new ExtensionSigner().getPublicKey());
  if (!pubkey) throw new Error(translate(NO_ACCOUNT));
  return newLogin({ type: 'extension', pubkey, data: null });
}
