// Pays from the account's own bitcoin address. The order of the steps keeps money from getting lost: a payment is
// planned as it was shown, signed, noted, and only then sent.
import { isBitcoinAuthority } from '#src/accounts/lists/payments/payment-addresses.ts';
import { deviceMs } from '#src/core/clock.ts';
import { coinsLock } from '#src/core/names/locks.ts';
import { withTabLock } from '#src/core/publish/tab-locks.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { formatNumber, type Sats } from '../amounts.ts';
import {
  areCoinsFree,
  areExclusive,
  findRival,
  isUndecided,
  type PaidMessage,
  type PaymentNote,
  type PaymentNotes,
} from '../payments/payment-notes.ts';
import { deliverProof, makePayment, type SendProof } from '../payments/settle-payment.ts';
import { broadcastPayment } from './broadcast.ts';
import { buildPaymentPsbt, finalizeAndExtract } from './build-payment.ts';
import { type Coin, fetchUtxos, findTransaction } from './explorer.ts';
import { DUST_SATS, planPayment } from './plan-payment.ts';
import { coinName, spendableCoins } from './spendable-coins.ts';
import { bitcoinAddressForPubkey } from './taproot.ts';

const TEXTS = messageDescriptorMap({
  silent: {
    id: 'onchainZapContent.error.explorers',
    defaultMessage:
      "No explorer answers, so nobody knows what you have. Try again later, or choose others in the wallet's settings.",
  },
  address: {
    id: 'useOnchainZap.recipientAddressInvalid',
    defaultMessage: 'Recipient Bitcoin address failed validation.',
  },
  noFunds: { id: 'useOnchainZap.noFunds', defaultMessage: 'Your Bitcoin wallet has no spendable funds.' },
  busy: {
    id: 'useOnchainZap.coinsUnderWay',
    defaultMessage: 'Your last payment is still on its way to the explorers. Try again in a minute.',
  },
  short: {
    id: 'useOnchainZap.insufficientFunds',
    defaultMessage: 'Insufficient funds. Need ~{need} sats, have {have}.',
  },
  dust: {
    id: 'bitcoin.belowDust',
    defaultMessage: 'Each recipient must receive at least {min} sats (dust limit). Got {amount}.',
  },
  feeRose: {
    id: 'useOnchainZap.feeRose',
    defaultMessage: 'The network fee is {fee} sats by now. Nothing was sent: look at the amount and press again.',
  },
});

export interface OnchainOrder {
  readonly purpose: string;
  /** The conversation learns that this message was paid for. Undefined for silent payments, which stay secret. */
  readonly message?: PaidMessage | undefined;
  readonly address: string;
  readonly sats: Sats;
  readonly comment: string;
  /** In sats per virtual byte. Both `rate` and `shownFee` are as the user saw them. */
  readonly rate: number;
  readonly shownFee: Sats;
}

export type OnchainStep = 'building' | 'signing' | 'broadcasting' | 'publishing';

export interface OnchainMeans {
  readonly apis: readonly string[];
  readonly notes: PaymentNotes;
  readonly sender: string;
  readonly signPsbt: (psbtHex: string) => Promise<string>;
  readonly sendProof?: SendProof | undefined;
  readonly onStep?: (step: OnchainStep) => void;
}

export interface OnchainOutcome {
  readonly status: 'paid' | 'unknown';
  readonly txid: string;
}

export const dustText = (amount: Sats): string =>
  translate(TEXTS.dust, { min: formatNumber(DUST_SATS), amount: formatNumber(amount) });

export const silentText = (): string => translate(TEXTS.silent);

export const coinsTakenText = (): string => translate(TEXTS.busy);

/** Replaces the errors of single explorers, which users can't do anything with. */
const orSilent = <Answer>(answer: Promise<Answer>): Promise<Answer> =>
  answer.catch((error: unknown) => {
    throw new Error(silentText(), { cause: error });
  });

/** Rejects only if nothing was paid, with a translated message. */
export async function payOnchain(order: OnchainOrder, means: OnchainMeans): Promise<OnchainOutcome> {
  const { notes, onStep, sender, sendProof } = means;
  const askedMs = deviceMs();
  const outcome = await withTabLock(coinsLock(sender), async () => {
    const inTheWay = (await notes.list()).filter((note) => !areCoinsFree(note));
    const rival = findRival(inTheWay, { purpose: order.purpose, askedMs });
    return rival ? outcomeOf(rival) : send({ ...order, askedMs }, means);
  });
  if (outcome.status === 'unknown' || !order.message || !sendProof) return outcome;
  onStep?.('publishing');
  // The money has left. If telling the conversation fails, that is repeated the next time it is open.
  await deliverProof(notes, outcome.txid, sendProof).catch(() => {});
  return outcome;
}

const outcomeOf = (note: PaymentNote): OnchainOutcome => ({
  status: isUndecided(note) ? 'unknown' : 'paid',
  txid: note.id,
});

async function send(order: OnchainOrder & Pick<PaymentNote, 'askedMs'>, means: OnchainMeans): Promise<OnchainOutcome> {
  const { address, askedMs, comment, message, purpose, sats } = order;
  const { apis, notes, onStep, sender, signPsbt } = means;
  if (!isBitcoinAuthority(address)) throw new Error(translate(TEXTS.address));
  onStep?.('building');
  if (sats < DUST_SATS) throw new Error(dustText(sats));
  const coins = await readCoins(means);
  const spent = spentBy(coins, await notes.list());
  const rival = findRival(await notes.list(), { purpose, askedMs, coins: spent });
  if (rival) return outcomeOf(rival);
  const late = await findLatePayment(order, spent, means);
  if (late) return late;
  const replaced = (await notes.list()).filter(
    (note) => note.state !== 'not-paid' && areExclusive(note, { coins: spent }),
  );
  const unsigned = { sender, address, sats, coins, change: planChange(order, coins), replaces: replaced.length };
  const asked = buildPaymentPsbt(unsigned);
  onStep?.('signing');
  const { transaction, txid } = finalizeAndExtract(await signPsbt(asked), asked, unsigned);
  onStep?.('broadcasting');
  const note: PaymentNote = {
    id: txid,
    rail: 'onchain',
    purpose,
    state: 'under-way',
    sats,
    begunMs: deviceMs(),
    askedMs,
    comment,
    transaction,
    coins: spent,
    ...(message && { message }),
  };
  const answer = await makePayment(notes, note, () => broadcastPayment(apis, note));
  if ('purpose' in answer) return outcomeOf(answer);
  if (answer.status === 'not-paid') throw new Error(answer.reason);
  return { status: answer.status, txid };
}

async function readCoins({ apis, notes, sender }: OnchainMeans): Promise<readonly Coin[]> {
  const found = await orSilent(fetchUtxos(bitcoinAddressForPubkey(sender), apis));
  const coins = spendableCoins(found, await notes.list());
  if (coins.length === 0) throw new Error(found.length > 0 ? coinsTakenText() : translate(TEXTS.noFunds));
  return coins;
}

/**
 * Includes the coins of unconfirmed payments whose change is spent: without those payments, the change doesn't exist.
 */
const spentBy = (coins: readonly Coin[], notes: readonly PaymentNote[]): string[] => [
  ...coins.map(coinName),
  ...notes.flatMap((note) => (!note.isMined && coins.some(({ txid }) => txid === note.id) ? (note.coins ?? []) : [])),
];

/** The fee depends on the number of coins, which may have changed since the amount was shown. */
function planChange({ rate, sats, shownFee }: OnchainOrder, coins: readonly Coin[]): Sats {
  const { balance, change, fee, status } = planPayment({ coins, rate, sats });
  if (status === 'short')
    throw new Error(translate(TEXTS.short, { need: formatNumber(sats + fee), have: formatNumber(balance) }));
  if (fee > shownFee) throw new Error(translate(TEXTS.feeRose, { fee: formatNumber(fee) }));
  return change;
}

/**
 * An earlier attempt that all explorers had refused may have gone through after all. One that spends a coin of this
 * payment doesn't matter: the chain accepts only one of the two.
 */
async function findLatePayment(
  { purpose }: OnchainOrder,
  coins: string[],
  { apis, notes }: OnchainMeans,
): Promise<OnchainOutcome | undefined> {
  const refused = (await notes.list()).filter(
    (note) => note.purpose === purpose && note.state === 'not-paid' && note.transaction,
  );
  for (const note of refused) {
    if (areExclusive(note, { coins }) || !(await findTransaction(apis, note.id)).found) continue;
    await notes.change(note.id, { state: 'under-way' });
    return { status: 'unknown', txid: note.id };
  }
  return undefined;
}
