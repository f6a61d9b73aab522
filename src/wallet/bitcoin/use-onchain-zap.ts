import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useContext, useState } from 'react';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { supportsPsbt } from '#src/accounts/signers/pow-caching-signer.ts';
import { PsbtUnsupportedError, registerPsbtSigning, type SignPsbtWithKey } from '#src/accounts/signers/psbt-signing.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { reasonOf } from '#src/core/reason-of.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { hapticNotification } from '#src/shell/gestures/haptics.ts';
import type { Sats } from '../amounts.ts';
import { type PaidMessage, paymentNotesOf, zapPurpose } from '../payments/payment-notes.ts';
import { toastOutcome } from '../payments/payment-toasts.ts';
import type { SendProof } from '../payments/settle-payment.ts';
import { useAnnounceZap } from './announce-zap.ts';
import type { OnchainStep } from './pay-onchain.ts';
import { CHAIN_QUERIES } from './query-keys.ts';
import type { BitcoinRecipient } from './recipient.ts';
import { isSignerUnsupportedError, markBitcoinSignerUnsupported } from './signer-capability.ts';

const TEXTS = messageDescriptorMap({
  notLoggedIn: { id: 'useOnchainZap.notLoggedIn', defaultMessage: 'You must be logged in to zap.' },
  self: { id: 'useOnchainZap.zapSelf', defaultMessage: "You can't zap yourself." },
  noSigning: {
    id: 'useOnchainZap.noSigning',
    defaultMessage: "Your login doesn't support sending Bitcoin. Log in with your secret key to send Bitcoin zaps.",
  },
});

const loadPaying = lazyModule('elsewhere', () => import('./pay-onchain.ts'));
const loadSigning = lazyModule('elsewhere', () => import('./sign-psbt.ts'));

const signWithSecretKey: SignPsbtWithKey = async (psbtHex, secretKey) =>
  (await loadSigning()).signNsecPsbt(psbtHex, secretKey);

export interface OnchainAmount {
  readonly sats: Sats;
  readonly comment: string;
  readonly rate: number;
  readonly shownFee: Sats;
}

export interface OnchainZapOptions {
  readonly message: PaidMessage;
  /** Given if the conversation keeps its zaps private. */
  readonly sendProof: SendProof | undefined;
}

/** Thanks the author of a message with an on-chain payment. A toast reports the outcome too. */
export function useOnchainZap({ message, sendProof }: OnchainZapOptions) {
  const { user } = useContext(CurrentUserContext);
  const apis = useEsploraApis();
  const announce = useAnnounceZap();
  const queryClient = useQueryClient();
  const [step, setStep] = useState<OnchainStep>();

  const pay = useMutation({
    networkMode: 'always',
    mutationFn: async ({ address, isSilent, shownFee, ...amount }: OnchainAmount & BitcoinRecipient) => {
      if (!user) throw new Error(translate(TEXTS.notLoggedIn));
      if (user.pubkey === message.pubkey) throw new Error(translate(TEXTS.self));
      const { signer } = user;
      if (!supportsPsbt(signer)) throw new PsbtUnsupportedError(translate(TEXTS.noSigning));
      // Registered only here, where it is needed, and never removed: the payment continues after the dialog is closed.
      registerPsbtSigning(signWithSecretKey);
      const { payOnchain } = await loadPaying();
      const order = { ...amount, address, purpose: zapPurpose(message.id), shownFee, ...(!isSilent && { message }) };
      return payOnchain(order, {
        apis,
        notes: paymentNotesOf(user.pubkey),
        onStep: setStep,
        sender: user.pubkey,
        signPsbt: (psbtHex) => signer.signPsbt(psbtHex),
        sendProof: sendProof ?? announce,
      });
    },
    onSuccess: ({ status }, { sats }) => {
      toastOutcome(sats, { status }, 'onchain');
      hapticNotification(status === 'paid' ? 'success' : 'warning');
    },
    onError: (error, { sats }) => {
      const isUnable = user && isSignerUnsupportedError(error);
      if (isUnable) markBitcoinSignerUnsupported(user.pubkey);
      // For these, the dialog shows a QR code for other wallets, with the same explanation.
      if (!isUnable || user.method !== 'bunker') toastOutcome(sats, { status: 'not-paid', reason: reasonOf(error) });
    },
    onSettled: () => {
      setStep(undefined);
      for (const queryKey of CHAIN_QUERIES) void queryClient.invalidateQueries({ queryKey });
    },
  });
  const { data, variables } = pay;
  const paid = data?.status === 'paid' && variables ? { sats: variables.sats, txid: data.txid } : undefined;
  return { error: pay.error, isPaying: pay.isPending, paid, pay: pay.mutate, reset: pay.reset, step };
}
