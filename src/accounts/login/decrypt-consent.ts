// With a key outside the app, each decryption may require the user's approval. Before a screen decrypts many messages,
// it asks here for the user's consent.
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
  /** The public key of the other party. */
  readonly counterparty: string;
  readonly ciphertext: string;
}

/** Undefined until first read. Then it is kept in memory, even if it can't be stored. */
let consent: DecryptConsent | null | undefined;
let request: { readonly answer: Promise<DecryptConsent>; readonly give: (answer: DecryptConsent) => void } | undefined;
let showPrompt: (() => void) | undefined;
const changed = new Listeners();
const subscribe = (listener: () => void): Release => changed.subscribe(listener);

export const needsDecryptConsent = (login: LoginMethod): boolean => login !== 'nsec';

/** Null until the user has decided. */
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

export const resetDecryptConsent = (): void => decide(null);

/** Answers the waiting callers but leaves the decision open. */
export function answerDecryptConsentPrompt(answer: DecryptConsent): void {
  request?.give(answer);
  request = undefined;
}

/** `show` is called whenever a caller waits for an answer, immediately if one already does. */
export function registerDecryptConsentPrompt(show: () => void): Release {
  showPrompt = show;
  if (request) show();
  return () => {
    if (showPrompt === show) showPrompt = undefined;
  };
}

/** Without a prompt on the page, requests are declined for now. */
export const canAskDecryptConsent = (): boolean => showPrompt !== undefined;

/**
 * The user's decision, or the answer to a prompt that concurrent callers share. Without a prompt, the request is
 * declined for now.
 */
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

/** Whether these items may be decrypted now. Cached ones always may, because they need no approval. */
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
