import type { PaymentTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import { OnchainQrFallback } from './onchain-qr.tsx';
import { OnchainZapForm, type OnchainZapFormProps } from './onchain-zap-form.tsx';
import { bitcoinRecipient, type BitcoinRecipient } from './recipient.ts';
import type { SignerCapability } from './signer-capability.ts';
import type { OnchainAmount } from './use-onchain-zap.ts';

export interface OnchainZapContentProps extends Omit<OnchainZapFormProps, 'onSend'> {
  /** Who is paid. */
  readonly pubkey: string;
  readonly targets: readonly PaymentTarget[];
  readonly capability: SignerCapability;
  readonly onSend: (payment: OnchainAmount & BitcoinRecipient) => void;
  readonly onClose: () => void;
}

/** Pays somebody on the bitcoin chain. */
export function OnchainZapContent(props: OnchainZapContentProps) {
  const { capability, onClose, onSend, pubkey, targets, ...form } = props;
  const recipient = bitcoinRecipient(pubkey, targets);
  if (capability === 'unsupported') return <OnchainQrFallback {...{ onClose, recipient }} />;
  return <OnchainZapForm {...form} onSend={(amount) => onSend({ ...amount, ...recipient })} />;
}
