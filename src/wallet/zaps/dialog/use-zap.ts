import { useMutation } from '@tanstack/react-query';
import { useContext, useState } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { hapticNotification } from '#src/shell/gestures/haptics.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { Sats } from '../../amounts.ts';
import { useWalletConnections } from '../../connections/use-wallet.ts';
import { loadConnections } from '../../connections/wallet-connections.ts';
import { payingWallet } from '../../connections/wallets.ts';
import type { LightningSource } from '../../lightning/lnurl.ts';
import {
  isReplaced,
  isUndecided,
  type PaidMessage,
  type PaymentNote,
  paymentNotesOf,
  zapPurpose,
} from '../../payments/payment-notes.ts';
import { toastOutcome } from '../../payments/payment-toasts.ts';
import { deliverProof, type SendProof } from '../../payments/settle-payment.ts';
import { usePaymentNotes } from '../../payments/use-payment-notes.ts';
import { askAboutPayment, offerInvoiceAgain } from '../../payments/watch-payments.ts';
import { payShownInvoice, type ZapMeans, zapMessage, type ZapOutcome } from '../zap-message.ts';

const SIGN_IN = messageDescriptor({ id: 'useZap.signIn', defaultMessage: 'Sign in to zap.' });

export interface ZapOptions {
  readonly message: PaidMessage;
  readonly source: LightningSource;
  /** Makes the zap private: only the conversation learns about it. */
  readonly sendProof?: SendProof | undefined;
}

interface Amount {
  readonly sats: Sats;
  readonly comment: string;
}

/** What the user can do about a payment with an unknown outcome. `give-up` and `replace` allow another one to start. */
export type OpenPaymentStep = 'check' | 'pay-again' | 'give-up' | 'replace';

interface FollowedPayment {
  readonly note: PaymentNote;
  readonly step: OpenPaymentStep;
}

interface ManualPayment extends Amount {
  readonly invoice: string;
}

/** State of the payment for the message. */
export type ZapState =
  /** `loading`: it is still unknown whether an earlier payment is under way. */
  | { readonly status: 'loading' | 'resolving' | 'paying' }
  /** `isReplacing`: only an on-chain payment may replace one that no explorer knows any more. */
  | { readonly status: 'idle'; readonly isReplacing?: boolean }
  | { readonly status: 'manual'; readonly payment: ManualPayment }
  /** It may have been paid, so nothing may be sent until that is known. */
  | { readonly status: 'unknown'; readonly note: PaymentNote }
  /** `txid`: for an on-chain payment. */
  | { readonly status: 'success'; readonly sats: Sats; readonly txid?: string | undefined };

/** The message doesn't show payments that aren't in a block yet, so the dialog does. */
const isUnderWay = ({ isGivenUp, isMined, rail, state }: PaymentNote): boolean =>
  !isGivenUp && (state === 'under-way' || (rail === 'onchain' && state !== 'not-paid' && !isMined));

/**
 * Thanks the author of a message with a Lightning payment. A toast reports the outcome too, since the dialog may be
 * closed by then.
 */
export function useZap({ message, source, sendProof }: ZapOptions) {
  const { user } = useContext(CurrentUserContext);
  const relays = useSetting('appRelays');
  const connections = useWalletConnections();
  const { isLoading, notes } = usePaymentNotes();
  const [followedId, setFollowedId] = useState<string>();
  const [replacedId, setReplacedId] = useState<string>();
  const [manual, setManual] = useState<ManualPayment>();
  const [isPaying, setPaying] = useState(false);
  const [paid, setPaid] = useState<Sats>();

  const own = notes.filter(({ purpose }) => purpose === zapPurpose(message.id));
  const underWay = own.find((note) => isUnderWay(note) && !isReplaced(note, own));
  if (underWay && underWay.id !== followedId) setFollowedId(underWay.id);
  const followed = notes.find(({ id }) => id === followedId);

  const follow = async (sats: Sats, pay: (means: ZapMeans) => Promise<ZapOutcome>): Promise<ZapOutcome | undefined> => {
    if (!user) throw new Error(translate(SIGN_IN));
    setPaying(false);
    try {
      // Another tab may just have removed a wallet.
      const wallet = payingWallet(await loadConnections(user.pubkey));
      const means = { notes: paymentNotesOf(user.pubkey), relays, signer: user.signer, sendProof, wallet };
      const outcome = await pay({ ...means, onPaying: () => setPaying(true) });
      if (outcome.status === 'manual') return outcome;
      toastOutcome(sats, outcome);
      hapticNotification(outcome.status === 'paid' ? 'success' : 'warning');
      if (outcome.status !== 'unknown') setPaid(sats);
      return outcome;
    } catch (error) {
      toastOutcome(sats, { status: 'not-paid', reason: reasonOf(error) });
      return undefined;
    }
  };
  const send = useMutation({
    networkMode: 'always',
    mutationFn: async ({ comment, sats }: Amount) => {
      setManual(undefined);
      const outcome = await follow(sats, (means) => zapMessage({ comment, message, sats, source }, means));
      if (outcome?.status === 'manual') setManual({ comment, invoice: outcome.invoice, sats });
    },
  });
  const payShown = useMutation({
    networkMode: 'always',
    mutationFn: async ({ comment, invoice, sats }: ManualPayment) =>
      follow(sats, (means) => payShownInvoice(invoice, { comment, message, sats, source }, means)),
  });
  const goOn = useMutation({
    networkMode: 'always',
    mutationFn: async ({ note: { id, rail, sats }, step }: FollowedPayment) => {
      if (!user) return;
      if (step === 'replace') setReplacedId(id);
      if (step === 'give-up') await paymentNotesOf(user.pubkey).change(id, { isGivenUp: true });
      if (step === 'replace' || step === 'give-up') return;
      const answer = await (step === 'pay-again' ? offerInvoiceAgain : askAboutPayment)(user.pubkey, id);
      // Without an answer, another tab is asking and reports the outcome.
      if (answer) toastOutcome(sats, answer, rail);
      // If this fails, the conversation does it later.
      if (sendProof) await deliverProof(paymentNotesOf(user.pubkey), id, sendProof).catch(() => {});
    },
    onError: (error) => toast({ title: reasonOf(error), variant: 'destructive' }),
  });

  const stateNow = (): ZapState => {
    if (send.isPending || payShown.isPending) return { status: isPaying ? 'paying' : 'resolving' };
    if (isLoading || connections.isLoading) return { status: 'loading' };
    const isOpen = followed && isUndecided(followed) && !followed.isGivenUp;
    if (isOpen && followed.id === replacedId) return { status: 'idle', isReplacing: true };
    if (isOpen) return { status: 'unknown', note: followed };
    if (paid !== undefined) return { status: 'success', sats: paid };
    if (followed && !isUndecided(followed) && followed.state !== 'not-paid') {
      const { id, rail, sats } = followed;
      return { status: 'success', sats, txid: rail === 'onchain' ? id : undefined };
    }
    return manual ? { status: 'manual', payment: manual } : { status: 'idle' };
  };
  return {
    state: stateNow(),
    hasWallet: payingWallet(connections) !== undefined,
    send: send.mutate,
    payShown: payShown.mutate,
    goOn: goOn.mutate,
    isGoingOn: goOn.isPending,
  };
}
