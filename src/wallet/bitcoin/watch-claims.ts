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

/** The transactions that have paid, so that no explorer is asked about them a second time. */
const paid = new KvPrefixMap<Sats>({ prefix: ONCHAIN_ZAPS_PREFIX });

const FIRST_PAUSE_MS = 5_000;
const MAX_PAUSE_MS = 600_000;
/** In a round. Anybody can claim anything, and each claim costs a question. */
const MAX_ASKED = 100;
/** Of one payer, so that whoever claims much keeps nobody else waiting. */
const MAX_ASKED_EACH = 10;

export interface ClaimMeans {
  readonly apis: readonly string[];
  readonly fetchTargets: (pubkey: string, signal: AbortSignal) => Promise<readonly PaymentTarget[]>;
}

/** Asks the explorers until a block has these transactions, one at a time and in ever longer pauses. */
export function watchClaims(claims: readonly OnchainClaim[], means: ClaimMeans): Release {
  registerExitReset('on-chain zaps', () => setOnchainProofs(new Map()));
  const over = new AbortController();
  const run = async () => {
    await paid.ready();
    const known = claims.filter(isOpen).flatMap((claim) => {
      const sats = paid.get(claimName(claim));
      return sats ? [[claimName(claim), sats] as const] : [];
    });
    over.signal.throwIfAborted();
    if (known.length > 0) setOnchainProofs(new Map([...onchainProofs(), ...known]));
    let open = claims.filter(isOpen);
    for (let pauseMs = FIRST_PAUSE_MS; open.length > 0; pauseMs = Math.min(pauseMs * 2, MAX_PAUSE_MS)) {
      for (const claim of chooseClaims(open)) {
        const name = claimName(claim);
        const sats = onchainProofs().get(name) ?? (await paidSats(claim, means, over.signal));
        over.signal.throwIfAborted();
        if (sats === undefined || onchainProofs().has(name)) continue;
        if (sats > 0) paid.set(name, sats);
        setOnchainProofs(new Map(onchainProofs()).set(name, sats));
      }
      open = open.filter(isOpen);
      await sleep(pauseMs, over.signal);
    }
  };
  run().catch(() => {}); // The conversation has been left.
  return () => over.abort();
}

const isOpen = (claim: OnchainClaim): boolean => !onchainProofs().has(claimName(claim));

/** The newest. */
function chooseClaims(claims: readonly OnchainClaim[]): readonly OnchainClaim[] {
  const counts = new Map<string, number>();
  const chosen = claims.toReversed().filter(({ payer }) => {
    const count = (counts.get(payer) ?? 0) + 1;
    counts.set(payer, count);
    return count <= MAX_ASKED_EACH;
  });
  return chosen.slice(0, MAX_ASKED);
}

/** Nothing while no block has the transaction, or nobody tells. It has to come from the one who says so. */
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
    // Where the recipient seems to have chosen no address, the relays may only have been silent about it.
    return sats > 0 || targets.length > 0 ? sats : undefined;
  } catch {
    return undefined;
  }
}
