// When an account is left, tabs that still belong to it continue for a moment. From then on they must not act for it.
import { translate } from '#src/i18n/translate.ts';
import { SignerSilentError } from './signer-silence.ts';

const LEFT = {
  id: 'signer.accountLeft',
  defaultMessage: 'This account was left in another tab. Reload the page and try again.',
};

const left = new Set<string>();

/** Makes the account's signers refuse everything until the page reloads. */
export const refuseToActFor = (pubkey: string): void => void left.add(pubkey);

export const isAccountLeft = (pubkey: string): boolean => left.has(pubkey);

export function requireAccountInUse(pubkey: string): void {
  if (left.has(pubkey)) throw new SignerSilentError(translate(LEFT));
}
