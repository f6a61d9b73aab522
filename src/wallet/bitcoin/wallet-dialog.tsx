import { Check, ChevronDown, Copy } from 'lucide-react';
import { deviceMs } from '#src/core/clock.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { currentLocale } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ChromeDialogContent, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { type BtcPrice, formatAmount, formatBtc } from '../amounts.ts';
import { PaymentQr } from '../payment-qr.tsx';
import { useCopiedText } from '../use-copied-text.ts';
import type { AddressBalance, WalletTransaction } from './explorer.ts';
import { useBitcoinWallet } from './use-bitcoin-wallet.ts';

const TEXTS = messageDescriptorMap({
  title: { id: 'walletDialog.title', defaultMessage: 'Wallet' },
  loadFailed: { id: 'walletDialog.loadFailed', defaultMessage: 'Failed to load balance' },
  amountPending: { id: 'walletDialog.amountPending', defaultMessage: '{amount} pending' },
  pending: { id: 'walletDialog.pending', defaultMessage: 'pending' },
  qrLabel: { id: 'walletDialog.qrLabel', defaultMessage: 'Your Bitcoin address as a QR code' },
  copyAddress: { id: 'walletDialog.copyAddress', defaultMessage: 'Copy your Bitcoin address' },
  addressCopied: { id: 'onchainZapContent.addressCopied', defaultMessage: 'Address copied to clipboard' },
  transactions: { id: 'walletDialog.transactions', defaultMessage: 'Transactions' },
  received: { id: 'walletDialog.received', defaultMessage: 'Received' },
  sent: { id: 'walletDialog.sent', defaultMessage: 'Sent' },
  txPending: { id: 'walletDialog.txPending', defaultMessage: 'Pending' },
  today: { id: 'walletDialog.today', defaultMessage: 'Today' },
  yesterday: { id: 'walletDialog.yesterday', defaultMessage: 'Yesterday' },
  daysAgo: { id: 'walletDialog.daysAgo', defaultMessage: '{days}d ago' },
});

const SHOWN_TRANSACTIONS = 10;
const DAY_MS = 86_400_000;

interface WalletDialogProps {
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** The account's balance on the bitcoin chain, and its address for receiving. */
export function WalletDialog({ onOpenChange, open }: WalletDialogProps) {
  const { formatMessage } = useAppIntl();
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent title={formatMessage(TEXTS.title)} aria-describedby={undefined}>
        <h2 className="chrome-title text-center">{formatMessage(TEXTS.title)}</h2>
        <WalletBody />
      </ChromeDialogContent>
    </Dialog>
  );
}

function WalletBody() {
  const { formatMessage } = useAppIntl();
  const { address, balance, price, transactions } = useBitcoinWallet();
  const { copy, isCopied } = useCopiedText(address, formatMessage(TEXTS.addressCopied));
  const CopyIcon = isCopied ? Check : Copy;
  return (
    <div className="grid justify-items-center gap-4">
      {balance.data ? (
        <Balance balance={balance.data} price={price} />
      ) : balance.isError ? (
        <div className="grid justify-items-center gap-2">
          <ErrorLine>{formatMessage(TEXTS.loadFailed)}</ErrorLine>
          <Button size="small" busy={balance.isFetching} onClick={() => void balance.refetch()}>
            {formatMessage(COMMON_MESSAGES.retry)}
          </Button>
        </div>
      ) : (
        <div aria-hidden className="grid justify-items-center gap-2">
          <Skeleton className="h-10 w-36" />
          <Skeleton className="h-5 w-24" />
        </div>
      )}
      <PaymentQr value={address} size={180} label={formatMessage(TEXTS.qrLabel)} />
      <Button
        variant="ghost"
        className="font-mono"
        icon={<CopyIcon aria-hidden className="size-4" />}
        data-tip={address}
        aria-label={formatMessage(TEXTS.copyAddress)}
        onClick={copy}
      >
        {`${address.slice(0, 12)}...${address.slice(-8)}`}
      </Button>
      {transactions.length > 0 && (
        <details className="group w-full">
          <summary className="flex cursor-pointer items-center justify-between rounded-md px-2 py-1.5 font-medium hover:bg-wash-2">
            {formatMessage(TEXTS.transactions)}
            <ChevronDown aria-hidden className="size-4 group-open:rotate-180" />
          </summary>
          <ul className="grid">
            {transactions.slice(0, SHOWN_TRANSACTIONS).map((transaction) => (
              <TransactionRow key={transaction.txid} {...{ price, transaction }} />
            ))}
          </ul>
        </details>
      )}
    </div>
  );
}

interface BalanceProps {
  readonly balance: AddressBalance;
  readonly price: BtcPrice;
}

function Balance({ balance: { pendingBalance, totalBalance }, price }: BalanceProps) {
  const { formatMessage } = useAppIntl();
  const pending = price ? formatAmount(pendingBalance, 'usd', price) : undefined;
  return (
    <div className="text-center">
      <p className="num text-4xl font-semibold">{price ? formatAmount(totalBalance, 'usd', price) : '---'}</p>
      <p className="num text-muted-foreground">{formatBtc(totalBalance)} BTC</p>
      {pendingBalance !== 0 && (
        <p className="mt-1 flex items-center justify-center gap-1.5 text-sm text-muted-foreground">
          <Spinner className="size-3.5" />
          {pending ? formatMessage(TEXTS.amountPending, { amount: pending }) : formatMessage(TEXTS.pending)}
        </p>
      )}
    </div>
  );
}

interface TransactionRowProps {
  readonly transaction: WalletTransaction;
  readonly price: BtcPrice;
}

function TransactionRow({ price, transaction: { amount, timestamp, type } }: TransactionRowProps) {
  const { formatMessage } = useAppIntl();
  const isReceived = type === 'receive';
  const date = () => {
    if (timestamp === undefined) return formatMessage(TEXTS.txPending);
    const ms = timestamp * 1000;
    const days = Math.floor((deviceMs() - ms) / DAY_MS);
    if (days < 1) return formatMessage(TEXTS.today);
    if (days === 1) return formatMessage(TEXTS.yesterday);
    if (days < 7) return formatMessage(TEXTS.daysAgo, { days });
    return new Date(ms).toLocaleDateString(currentLocale(), { month: 'short', day: 'numeric' });
  };
  return (
    <li className="flex items-center justify-between px-2 py-1.5">
      <span>
        {formatMessage(isReceived ? TEXTS.received : TEXTS.sent)}
        <span className="block text-sm text-muted-foreground">{date()}</span>
      </span>
      <span className={cn('num font-medium', isReceived ? 'text-success' : 'text-destructive')}>
        {isReceived ? '+' : '-'}
        {price ? formatAmount(amount, 'usd', price) : `${formatBtc(amount)} BTC`}
      </span>
    </li>
  );
}
