import { ChevronDown, X } from 'lucide-react';
import { useState } from 'react';
import { useEsploraApis } from '#src/accounts/lists/payments/esplora-apis.ts';
import { PaymentMethodIcon } from '#src/accounts/lists/payments/payment-method-icon.tsx';
import { lightningTarget } from '#src/accounts/lists/payments/payment-targets.ts';
import { usePaymentTargets } from '#src/accounts/lists/payments/use-payment-targets.ts';
import type { PaymentType } from '#src/core/config/app-config.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { formatAmount, type Sats } from '../../amounts.ts';
import { useBtcPrice } from '../../btc-price.ts';
import { useBitcoinSignerCapability } from '../../bitcoin/signer-capability.ts';
import { useOnchainZap } from '../../bitcoin/use-onchain-zap.ts';
import { GenericPaymentContent } from '../../generic-payment-content.tsx';
import type { PaidMessage } from '../../payments/payment-notes.ts';
import type { SendProof } from '../../payments/settle-payment.ts';
import { sourceOfTarget } from '../zap-message.ts';
import { chooseZapMethod, listZapMethods, type ZapMethodOption } from './choose-zap-method.ts';
import { LightningZapForm } from './lightning-zap-form.tsx';
import { ManualInvoiceView } from './manual-invoice-view.tsx';
import { UnknownPaymentView } from './unknown-payment-view.tsx';
import { useZap, type ZapState } from './use-zap.ts';
import { ZapSuccessScreen } from './zap-success-screen.tsx';

const TEXTS = messageDescriptorMap({
  success: { id: 'zapDialogImpl.success', defaultMessage: 'Success' },
  lightningPayment: { id: 'zapDialogImpl.lightningPayment', defaultMessage: 'Lightning Payment' },
  bitcoinPayment: { id: 'zapDialogImpl.bitcoinPayment', defaultMessage: 'Bitcoin Payment' },
  switchMethod: { id: 'zapDialogImpl.switchMethod', defaultMessage: 'Switch payment method' },
  sendBitcoin: { id: 'zapDialogImpl.sendBitcoin', defaultMessage: 'Send Bitcoin' },
  zapName: { id: 'zapDialogImpl.zapName', defaultMessage: 'Zap {name}' },
  howPrivateZapsWork: { id: 'zapDialogImpl.howPrivateZapsWork', defaultMessage: 'How private zaps work' },
  privateExplainer: {
    id: 'zapDialogImpl.privateZapsExplained',
    defaultMessage:
      "Only members of the channel see the zap. Nobody outside can vouch for it, so the sum under a message is the payer's word.",
  },
  noWay: {
    id: 'zapDialogImpl.noWay',
    defaultMessage: '{name} has not said yet where zaps can be sent.',
  },
});

const OnchainZapContent = lazyPart(
  'elsewhere',
  async () => (await import('../../bitcoin/onchain-zap-content.tsx')).OnchainZapContent,
);

export interface ZapDialogImplProps {
  readonly target: PaidMessage;
  /** Given in encrypted channels, where zaps are private. */
  readonly sendZap?: SendProof | undefined;
  /** Whether others would see a comment. */
  readonly mayComment?: boolean | undefined;
  readonly onDone: () => void;
}

/** Offers all ways to pay the author of a message. */
export function ZapDialogImpl({ mayComment = true, onDone, sendZap, target }: ZapDialogImplProps) {
  const { formatMessage } = useAppIntl();
  const { metadata = {} } = useAuthor(target.pubkey).data ?? {};
  const name = useDisplayName(target.pubkey, metadata);
  const { isLoading, lacksBitcoin, targets } = usePaymentTargets(target.pubkey);
  const preferred = useSetting('defaultZapMethod');
  const [picked, setPicked] = useState<PaymentType>();
  const own = lightningTarget(targets);
  const capability = useBitcoinSignerCapability();
  const onchain = useOnchainZap({ message: target, sendProof: sendZap });
  const { goOn, hasWallet, isGoingOn, payShown, send, ...lightning } = useZap({
    message: target,
    source: own ? sourceOfTarget(own.authority) : metadata,
    sendProof: sendZap,
  });

  const stateNow = (): ZapState => {
    // While the payment is being sent, its note already exists and would show as unknown.
    if (onchain.isPaying) return { status: 'idle' };
    return onchain.paid ? { status: 'success', ...onchain.paid } : lightning.state;
  };
  const state = stateNow();

  const hasChain = useEsploraApis().length > 0;
  const needsWallet = sendZap !== undefined && !hasWallet;
  const isReplacing = state.status === 'idle' && state.isReplacing === true;
  const options = listZapMethods(metadata, targets).filter(({ id }) => (id === 'bitcoin' ? hasChain : !isReplacing));
  const chosen = chooseZapMethod(options, {
    preferred,
    canPayLightning: !needsWallet,
    canSignBitcoin: capability !== 'unsupported',
  });
  const method = options.find(({ id }) => id === (isReplacing ? 'bitcoin' : (picked ?? chosen)));
  const isWaiting = isLoading || state.status === 'loading';
  const isChoosing = !isWaiting && !onchain.isPaying && state.status === 'idle';

  const title = () => {
    if (state.status === 'success') return formatMessage(TEXTS.success);
    if (state.status === 'manual') return formatMessage(TEXTS.lightningPayment);
    if (state.status === 'unknown')
      return state.note.rail === 'onchain'
        ? formatMessage(TEXTS.bitcoinPayment)
        : formatMessage(TEXTS.lightningPayment);
    if (isWaiting) return <Skeleton className="h-5 w-32" />;
    if (options.length > 1 && method && isChoosing)
      return <MethodMenu current={method} options={options} onPick={setPicked} />;
    return sendZap && method ? <MethodTitle method={method} /> : formatMessage(TEXTS.zapName, { name });
  };
  const body = () => {
    if (state.status === 'success')
      return <ZapSuccessScreen pubkey={target.pubkey} sats={state.sats} txid={state.txid} onDone={onDone} />;
    if (state.status === 'unknown') {
      const { note } = state;
      return (
        <WithAmount sats={note.sats}>
          {(amount) => (
            <UnknownPaymentView
              {...{ amount, hasWallet, note }}
              isBusy={isGoingOn}
              onStep={(step) => goOn({ note, step })}
            />
          )}
        </WithAmount>
      );
    }
    if (isWaiting) return <ZapDialogSkeleton />;
    if (state.status === 'manual') {
      const { payment } = state;
      return (
        <WithAmount sats={payment.sats}>
          {(amount) => (
            <ManualInvoiceView
              amount={amount}
              invoice={payment.invoice}
              onPay={hasWallet ? () => payShown(payment) : undefined}
            />
          )}
        </WithAmount>
      );
    }
    if (method?.target) return <GenericPaymentContent key={method.id} method={method.def} target={method.target} />;
    if (method?.id === 'bitcoin') {
      const { error, isPaying, pay, reset, step } = onchain;
      return (
        <AskedPart place={<ZapDialogSkeleton />}>
          <OnchainZapContent
            pubkey={target.pubkey}
            {...{ capability, error, isPaying, isReplacing, lacksBitcoin, mayComment, name, step, targets }}
            onRetry={reset}
            onSend={(payment) => {
              // If the signer turns out to be unable to sign, the dialog shows a QR code for other wallets, not another
              // method.
              setPicked('bitcoin');
              pay(payment);
            }}
            onClose={onDone}
          />
        </AskedPart>
      );
    }
    if (!method) return <p className="text-center text-muted-foreground">{formatMessage(TEXTS.noWay, { name })}</p>;
    return (
      <LightningZapForm
        status={state.status}
        {...{ mayComment, name, needsWallet }}
        hasOtherWays={options.length > 1}
        onSend={send}
      />
    );
  };
  return (
    <>
      <header className="flex min-h-8 items-center gap-1">
        <h2 className="chrome-title min-w-0 truncate has-[>button]:-ms-2">{title()}</h2>
        {sendZap && isChoosing && method?.id === 'lightning' && (
          <SettingsInfo label={formatMessage(TEXTS.howPrivateZapsWork)}>
            {formatMessage(TEXTS.privateExplainer)}
          </SettingsInfo>
        )}
        <IconButton label={formatMessage(COMMON_MESSAGES.close)} className="ms-auto -me-1.5" onClick={onDone}>
          <X />
        </IconButton>
      </header>
      {body()}
    </>
  );
}

interface WithAmountProps {
  readonly sats: Sats;
  readonly children: (amount: string) => React.ReactNode;
}

function WithAmount({ children, sats }: WithAmountProps) {
  const { price } = useBtcPrice();
  return children(formatAmount(sats, useSetting('currencyDisplay'), price));
}

/** Labels of other methods are clear without a verb. */
function MethodTitle({ method: { def, id } }: { readonly method: ZapMethodOption }) {
  const { formatMessage } = useAppIntl();
  return id === 'bitcoin' ? formatMessage(TEXTS.sendBitcoin) : def.label;
}

interface MethodMenuProps {
  readonly current: ZapMethodOption;
  readonly options: readonly ZapMethodOption[];
  readonly onPick: (id: PaymentType) => void;
}

function MethodMenu({ current, onPick, options }: MethodMenuProps) {
  const { formatMessage } = useAppIntl();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger className="flex items-center gap-2 rounded-md px-2 py-1 lowercase hover:bg-wash-2">
        <span className="sr-only">{formatMessage(TEXTS.switchMethod)}</span>
        <PaymentMethodIcon method={current.def} className="size-5" />
        <MethodTitle method={current} />
        <ChevronDown aria-hidden className="size-4 text-muted-foreground" />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        {options.map(({ def, id }) => (
          <DropdownMenuItem key={id} onSelect={() => onPick(id)}>
            <PaymentMethodIcon method={def} className="size-4" />
            {def.label}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}

const ZapDialogSkeleton = () => (
  <div aria-hidden className="grid gap-4">
    <Skeleton className="mx-auto h-14 w-32" />
    <div className="grid grid-cols-5 gap-1.5">
      {Array.from({ length: 5 }, (_, index) => (
        <Skeleton key={index} className="h-8" />
      ))}
    </div>
    <Skeleton className="h-9" />
  </div>
);
