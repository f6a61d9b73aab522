import { utf8ToBytes } from '@noble/hashes/utils.js';
import { isRecord } from '#src/core/shapes.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { isPrivateHost } from '#src/core/urls/private-host.ts';
import { withoutTrailing } from '#src/core/without-trailing.ts';
import { hashToCurve } from './hash-to-curve.ts';

export type CashuTokenState = 'unspent' | 'pending' | 'spent';

export interface CashuSecrets {
  readonly mint: string;
  readonly secrets: readonly string[];
}

const TIMEOUT_MS = 10_000;
/**
 * Tokens split amounts into powers of two, so a few dozen secrets are many. Computing the points of thousands would
 * block the page.
 */
const MAX_SECRETS = 200;

/** Asks the mint whether the token has been redeemed (Cashu NUT-07). Resolves to undefined if the mint doesn't tell. */
export async function checkCashuTokenState(
  { mint, secrets }: CashuSecrets,
  signal: AbortSignal = AbortSignal.timeout(TIMEOUT_MS),
): Promise<CashuTokenState | undefined> {
  if (secrets.length === 0 || secrets.length > MAX_SECRETS) return undefined;
  // The sender of the token has chosen this URL, so it must not point into the reader's own network.
  if (parseUrl(mint)?.protocol !== 'https:' || isPrivateHost(mint)) return undefined;
  try {
    const response = await fetch(`${withoutTrailing(mint, '/')}/v1/checkstate`, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ Ys: secrets.map((secret) => hashToCurve(utf8ToBytes(secret))) }),
      referrerPolicy: 'no-referrer',
      signal,
    });
    const answer: unknown = response.ok ? await response.json() : undefined;
    return isRecord(answer) && Array.isArray(answer.states) ? stateOf(answer.states) : undefined;
  } catch {
    return undefined; // The token can be copied anyway.
  }
}

function stateOf(entries: readonly unknown[]): CashuTokenState | undefined {
  const states = entries.flatMap((entry) => (isRecord(entry) && typeof entry.state === 'string' ? [entry.state] : []));
  if (states.length === 0) return undefined;
  if (states.includes('UNSPENT')) return 'unspent';
  return states.every((state) => state === 'SPENT') ? 'spent' : 'pending';
}
