import type { PaymentTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import { sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { ONCHAIN_ZAPS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { KvPrefixMap } from '#src/core/store/kv-prefix-map.ts';
import { type Sats, satsOf } from '../amounts.ts';
import { claimName, type OnchainClaim, onchainProofs, setOnchainProofs } from '../zaps/onchain-proofs.ts';
import { findTransaction } from './explorer.ts';
import { bitcoinRecipient } from './recipient.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';

/** Confirmed payments, so that explorers aren't asked about them again. */
const paid = new KvPrefixMap<Sats>({ prefix: ONCHAIN_ZAPS_PREFIX });

const FIRST_PAUSE_MS = 5_000;
const MAX_PAUSE_MS = 600_000;
/** Per round. Anyone can claim anything, and each claim costs a request. */
const MAX_ASKED = 100;
/** Per payer, so that one with many claims doesn't delay the others. */
const MAX_ASKED_EACH = 10;

export interface ClaimMeans {
  readonly apis: readonly string[];
  readonly fetchTargets: (pubkey: string, signal: AbortSignal) => Promise<readonly PaymentTarget[]>;
}

/** Asks the explorers until these transactions are in a block, one at a time and at growing intervals. */
export function watchClaims(claims: readonly OnchainClaim[], means: ClaimMeans): Release {
  registerExitReset('on-chain zaps', () => setOnchainProofs(new Map()));
  const controller = new AbortController();
  const run = async () => {
    await paid.ready();
    const known = claims.filter(isOpen).flatMap((claim) => {
      const sats = paid.get(claimName(claim));
      return sats ? [[claimName(claim), sats] as const] : [];
    });
    controller.signal.throwIfAborted();
    if (known.length > 0) setOnchainProofs(new Map([...onchainProofs(), ...known]));
    let open = claims.filter(isOpen);
    for (let pauseMs = FIRST_PAUSE_MS; open.length > 0; pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)) {
      for (const claim of chooseClaims(open)) {
        const name = claimName(claim);
        const sats = onchainProofs().get(name) ?? (await paidSats(claim, means, controller.signal));
        controller.signal.throwIfAborted();
        if (sats === undefined || onchainProofs().has(name)) continue;
        if (sats > 0) paid.set(name, sats);
        setOnchainProofs(new Map(onchainProofs()).set(name, sats));
      }
      open = open.filter(isOpen);
      await sleep(pauseMs, controller.signal);
    }
  };
  run().catch(() => {}); // The conversation was closed.
  return () => controller.abort();
}

const isOpen = (claim: OnchainClaim): boolean => !onchainProofs().has(claimName(claim));

/** Newest first. */
function chooseClaims(claims: readonly OnchainClaim[]): readonly OnchainClaim[] {
  const counts = new Map<string, number>();
  const chosen = claims.toReversed().filter(({ payer }) => {
    const count = (counts.get(payer) ?? 0) + 1;
    counts.set(payer, count);
    return count <= MAX_ASKED_EACH;
  });
  return chosen.slice(0, MAX_ASKED);
}

/**
 * Undefined while the transaction isn't in a block, or if no explorer answers. 0 if it doesn't come from the claimed
 * payer.
 */
async function paidSats(
  { payer, recipient, txid }: OnchainClaim,
  { apis, fetchTargets }: ClaimMeans,
  signal: AbortSignal,
): Promise<Sats | undefined> {
  try {
    const { found } = await findTransaction(apis, txid, signal);
    if (!found?.isConfirmed) return undefined;
    if (found.spentFrom([bitcoinAddressForPubkey(payer)]) === 0) return satsOf(0);
    const targets = await fetchTargets(recipient, signal);
    const sats = found.paidTo([bitcoinRecipient(recipient, targets).address, bitcoinAddressForPubkey(recipient)]);
    // If the recipient seems to have published no address, the relays may just not have answered.
    return sats > 0 || targets.length > 0 ? sats : undefined;
  } catch {
    return undefined;
  }
}
