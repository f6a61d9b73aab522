// With a key outside the program each decryption may ask for somebody's approval. Before a screen decrypts many
// messages at once, it asks here whether the person wants that.
import { useSyncExternalStore } from 'react';
import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { Release } from '#src/core/contracts/release.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { DECRYPT_CONSENT_KEY } from '#src/core/names/storage-keys.ts';
import { Listeners } from '#src/core/listeners.ts';
import { hasDecryptCache } from '../signers/pow-caching-signer.ts';

export type DecryptConsent = 'allowed' | 'declined';

interface EncryptedItem {
  /** The public key of the other side. */
  readonly counterparty: string;
  readonly ciphertext: string;
}

/** Undefined until first asked for; then memory holds it, also when it can't be stored. */
let consent: DecryptConsent | null | undefined;
let request: { readonly answer: Promise<DecryptConsent>; readonly give: (answer: DecryptConsent) => void } | undefined;
let showPrompt: (() => void) | undefined;
const changed = new Listeners();
const subscribe = (listener: () => void): Release => changed.subscribe(listener);

export const needsDecryptConsent = (login: LoginMethod): boolean => login !== 'nsec';

/** Null while the person has not decided. */
export function getDecryptConsent(): DecryptConsent | null {
  if (consent === undefined) {
    const stored = readLocal(DECRYPT_CONSENT_KEY);
    consent = stored === 'allowed' || stored === 'declined' ? stored : null;
  }
  return consent;
}

export function setDecryptConsent(value: DecryptConsent): void {
  decide(value);
  answerDecryptConsentPrompt(value);
}

/** For the logout. */
export const resetDecryptConsent = (): void => decide(null);

/** Answers whoever waits now, and leaves the decision open. */
export function answerDecryptConsentPrompt(answer: DecryptConsent): void {
  request?.give(answer);
  request = undefined;
}

/** The prompt is called whenever somebody waits for an answer, also at once. */
export function registerDecryptConsentPrompt(show: () => void): Release {
  showPrompt = show;
  if (request) show();
  return () => {
    if (showPrompt === show) showPrompt = undefined;
  };
}

/** While nothing on the page can ask, each request is a no for now. */
export const canAskDecryptConsent = (): boolean => showPrompt !== undefined;

/** The decision, or the answer to a prompt that all who ask meanwhile share. Without a prompt it is a no for now. */
export function requestDecryptConsent(): Promise<DecryptConsent> {
  const decided = getDecryptConsent();
  if (decided) return Promise.resolve(decided);
  if (request) return request.answer;
  if (!showPrompt) return Promise.resolve('declined');
  let give: (answer: DecryptConsent) => void = () => {};
  const answer = new Promise<DecryptConsent>((resolve) => {
    give = resolve;
  });
  request = { answer, give };
  showPrompt();
  return answer;
}

export function useDecryptConsent() {
  const current = useSyncExternalStore(subscribe, getDecryptConsent);
  return {
    consent: current,
    declined: current === 'declined',
    allow: () => setDecryptConsent('allowed'),
    decline: () => setDecryptConsent('declined'),
    reset: resetDecryptConsent,
  };
}

/** Whether these may be decrypted now. What is in the decrypt cache asks nobody, so it always may. */
export async function gateBulkDecrypt(
  signer: Signer,
  method: 'nip04' | 'nip44',
  items: readonly EncryptedItem[],
  needsConsent: boolean,
): Promise<boolean> {
  if (items.length === 0 || !needsConsent || getDecryptConsent() === 'allowed') return true;
  if (await areAllCached(signer, method, items)) return true;
  return (await requestDecryptConsent()) === 'allowed';
}

async function areAllCached(signer: Signer, method: 'nip04' | 'nip44', items: readonly EncryptedItem[]) {
  if (!hasDecryptCache(signer)) return false;
  for (const { counterparty, ciphertext } of items) {
    if (!(await signer.isDecryptCached(method, counterparty, ciphertext))) return false;
  }
  return true;
}

function decide(value: DecryptConsent | null): void {
  consent = value;
  writeLocal(DECRYPT_CONSENT_KEY, value);
  changed.notify();
}
