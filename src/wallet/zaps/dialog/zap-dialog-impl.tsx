import { ChevronDown, X } from 'lucide-react';
import { useState } from 'react';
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
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { formatAmount, type Sats } from '../../amounts.ts';
import { useBtcPrice } from '../../btc-price.ts';
import { GenericPaymentContent } from '../../generic-payment-content.tsx';
import type { PaidMessage } from '../../payments/payment-notes.ts';
import type { TellOfPayment } from '../../payments/settle-payment.ts';
import { sourceOfTarget } from '../zap-message.ts';
import { chooseZapMethod, listZapMethods, PAYS_ONCHAIN, type ZapMethodOption } from './choose-zap-method.ts';
import { LightningZapForm } from './lightning-zap-form.tsx';
import { ManualInvoiceView } from './manual-invoice-view.tsx';
import { UnknownPaymentView } from './unknown-payment-view.tsx';
import { useZap } from './use-zap.ts';
import { ZapSuccessScreen } from './zap-success-screen.tsx';

const TEXTS = messageDescriptorMap({
  success: { id: 'zapDialogImpl.success', defaultMessage: 'Success' },
  lightningPayment: { id: 'zapDialogImpl.lightningPayment', defaultMessage: 'Lightning Payment' },
  switchMethod: { id: 'zapDialogImpl.switchMethod', defaultMessage: 'Switch payment method' },
  zapName: { id: 'zapDialogImpl.zapName', defaultMessage: 'Zap {name}' },
  howPrivateZapsWork: { id: 'zapDialogImpl.howPrivateZapsWork', defaultMessage: 'How private zaps work' },
  privateExplainer: {
    id: 'zapDialogImpl.privateExplainer',
    defaultMessage:
      'Payment proof (preimage) is sealed into the channel so members verify the zap locally. No public receipt, no relay tally.',
  },
  noWay: {
    id: 'zapDialogImpl.noWay',
    defaultMessage: '{name} has not said yet where zaps can be sent.',
  },
});

export interface ZapDialogImplProps {
  readonly target: PaidMessage;
  /** Present in encrypted channels, where zaps are private. */
  readonly sendZap?: TellOfPayment | undefined;
  readonly onDone: () => void;
}

/** Every way to thank the author of a message. */
export function ZapDialogImpl({ onDone, sendZap, target }: ZapDialogImplProps) {
  const { formatMessage } = useAppIntl();
  const { metadata = {} } = useAuthor(target.pubkey).data ?? {};
  const name = useDisplayName(target.pubkey, metadata);
  const { isLoading, targets } = usePaymentTargets(target.pubkey);
  const preferred = useSetting('defaultZapMethod');
  const [picked, setPicked] = useState<PaymentType>();
  const own = lightningTarget(targets);
  const { check, hasWallet, isChecking, payShown, send, state } = useZap({
    message: target,
    source: own ? sourceOfTarget(own.authority) : metadata,
    tell: sendZap,
  });

  const needsWallet = sendZap !== undefined && !hasWallet;
  const options = listZapMethods(metadata, targets);
  const chosen = chooseZapMethod(options, { preferred, canPayLightning: !needsWallet, canSignBitcoin: PAYS_ONCHAIN });
  const method = options.find(({ id }) => id === (picked ?? chosen));
  const isWaiting = isLoading || state.status === 'loading';
  const isChoosing = !isWaiting && state.status === 'idle';

  const title = () => {
    if (state.status === 'success') return formatMessage(TEXTS.success);
    if (state.status === 'manual' || state.status === 'unknown') return formatMessage(TEXTS.lightningPayment);
    if (isWaiting) return <Skeleton className="h-5 w-32" />;
    if (options.length > 1 && method && isChoosing)
      return <MethodMenu current={method} options={options} onPick={setPicked} />;
    return sendZap && method ? method.def.label : formatMessage(TEXTS.zapName, { name });
  };
  const body = () => {
    if (state.status === 'success')
      return <ZapSuccessScreen pubkey={target.pubkey} sats={state.sats} onDone={onDone} />;
    if (state.status === 'unknown') {
      const { note } = state;
      return (
        <WithAmount sats={note.sats}>
          {(amount) => <UnknownPaymentView {...{ amount, isChecking }} onCheck={() => check(note)} />}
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
    if (!method) return <p className="text-center text-muted-foreground">{formatMessage(TEXTS.noWay, { name })}</p>;
    return (
      <LightningZapForm status={state.status} {...{ needsWallet }} hasOtherWays={options.length > 1} onSend={send} />
    );
  };
  return (
    <>
      <header className="flex min-h-8 items-center gap-1">
        <h2 className="chrome-title min-w-0 truncate">{title()}</h2>
        {sendZap && isChoosing && method && (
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

interface MethodMenuProps {
  readonly current: ZapMethodOption;
  readonly options: readonly ZapMethodOption[];
  readonly onPick: (id: PaymentType) => void;
}

function MethodMenu({ current, onPick, options }: MethodMenuProps) {
  const { formatMessage } = useAppIntl();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger
        aria-label={formatMessage(TEXTS.switchMethod)}
        className="-ms-2 flex items-center gap-2 rounded-md px-2 py-1 hover:bg-wash-2"
      >
        <PaymentMethodIcon method={current.def} className="size-5" />
        {current.def.label}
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
