import type { PublishedTargets } from '#src/accounts/lists/payments/payment-targets.ts';
import { isSignerSilent } from '#src/accounts/signers/signer-silence.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { OnchainQrFallback, type QrReason } from './onchain-qr.tsx';
import { OnchainZapForm, type OnchainZapFormProps } from './onchain-zap-form.tsx';
import { bitcoinRecipient, type BitcoinRecipient } from './recipient.ts';
import type { SignerCapability } from './signer-capability.ts';
import { useCoins } from './use-coins.ts';
import type { OnchainAmount } from './use-onchain-zap.ts';

const LACKS = messageDescriptorMap({
  unusable: {
    id: 'onchainZapContent.unusableAddress',
    defaultMessage:
      "The Bitcoin address that {name} has published can't be used. This goes to the address of their key instead: ask whether they can spend from it.",
  },
  unread: {
    id: 'onchainZapContent.unreadAddress',
    defaultMessage:
      'No relay says whether {name} has published a Bitcoin address. This goes to the address of their key: ask whether they can spend from it.',
  },
});

export interface OnchainZapContentProps extends Omit<OnchainZapFormProps, 'failure' | 'onSend'>, PublishedTargets {
  /** The recipient. */
  readonly pubkey: string;
  readonly capability: SignerCapability;
  /** Why the last attempt failed. */
  readonly error: Error | null;
  /** The payment replaces an earlier one. It has to spend the same coins, so no other wallet may pay. */
  readonly isReplacing: boolean;
  readonly onSend: (payment: OnchainAmount & BitcoinRecipient) => void;
  /** Clears the last attempt. */
  readonly onRetry: () => void;
  readonly onClose: () => void;
}

/** Pays a person on the bitcoin chain. */
export function OnchainZapContent(props: OnchainZapContentProps) {
  const { capability, error, isReplacing, lacksBitcoin, onClose, onRetry, onSend, pubkey, targets, ...form } = props;
  const { formatMessage } = useAppIntl();
  const { areCoinsTaken, coins, refetch } = useCoins();
  const recipient = bitcoinRecipient(pubkey, targets);
  const reason = (): QrReason | undefined => {
    if (isReplacing || capability === 'supported') return undefined;
    if (capability === 'unsupported') return 'unsupported';
    if (isSignerSilent(error)) return 'silent';
    return coins?.length === 0 && !areCoinsTaken ? 'noCoins' : undefined;
  };
  const qrReason = reason();
  return (
    <>
      {lacksBitcoin && (
        <p className="text-sm text-warning">{formatMessage(LACKS[lacksBitcoin], { name: form.name })}</p>
      )}
      {qrReason ? (
        <OnchainQrFallback
          {...{ onClose, recipient }}
          reason={qrReason}
          onRetry={qrReason === 'noCoins' ? refetch : onRetry}
        />
      ) : (
        <OnchainZapForm {...form} failure={error?.message} onSend={(amount) => onSend({ ...amount, ...recipient })} />
      )}
    </>
  );
}
