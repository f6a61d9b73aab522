import { useState } from 'react';
import { PaymentMethodIcon } from '#src/accounts/lists/payments/payment-method-icon.tsx';
import { PAYMENT_TARGET_TYPES, type PaymentMethod } from '#src/accounts/lists/payments/payment-types.ts';
import { getBuildConfig } from '#src/core/config/build-config.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import { GenericPaymentContent } from '#src/wallet/generic-payment-content.tsx';

const MESSAGES = messageDescriptorMap({
  line: {
    id: 'sovraSettings.donateLine',
    defaultMessage: 'OSTREL is free and runs on donations. <link>Chip in</link> if you like.',
  },
  title: { id: 'sovraSettings.donateTitle', defaultMessage: 'Support OSTREL' },
  body: { id: 'sovraSettings.donateBody', defaultMessage: 'Totally optional. Sovra stays free either way.' },
});

interface DonationTarget {
  readonly method: PaymentMethod;
  readonly address: string;
}

/** Only addresses configured by the deployment, because money sent to an unowned address would be lost. */
function donationTargets(): DonationTarget[] {
  const addresses = { bitcoin: getBuildConfig('DONATION_BITCOIN'), monero: getBuildConfig('DONATION_MONERO') };
  return (['bitcoin', 'monero'] as const).flatMap((type) => {
    const method = PAYMENT_TARGET_TYPES.find((each) => each.type === type);
    const address = addresses[type];
    // The method has no payment link for Bitcoin, because the app pays it itself in other places.
    return method && address ? [{ method: { uri: (to: string) => `${type}:${to}`, ...method }, address }] : [];
  });
}

export function SovraDonateLine() {
  const { formatMessage } = useAppIntl();
  const [targets] = useState(donationTargets);
  const [isOpen, setIsOpen] = useState(false);
  const [first] = targets;
  if (!first) return null;
  const link = (parts: React.ReactNode) => (
    <button type="button" className="underline underline-offset-3" onClick={() => setIsOpen(true)}>
      {parts}
    </button>
  );
  return (
    <p className="text-center text-sm text-balance text-muted-foreground">
      {formatMessage(MESSAGES.line, { link })}
      <Dialog open={isOpen} onOpenChange={setIsOpen}>
        <DialogContent className="sm:max-w-sm">
          <DialogHeader className="text-center!">
            <DialogTitle className="chrome-title px-8">{formatMessage(MESSAGES.title)}</DialogTitle>
            <DialogDescription>{formatMessage(MESSAGES.body)}</DialogDescription>
          </DialogHeader>
          <DonationWays targets={targets} first={first} />
        </DialogContent>
      </Dialog>
    </p>
  );
}

function DonationWays({
  targets,
  first,
}: {
  readonly targets: readonly DonationTarget[];
  readonly first: DonationTarget;
}) {
  const [type, setType] = useState(first.method.type);
  const { method, address } = targets.find((target) => target.method.type === type) ?? first;
  return (
    <div className="mt-3 grid justify-items-center gap-4">
      <PillTabs
        labels="always"
        value={type}
        onChange={setType}
        tabs={targets.map((target) => ({
          id: target.method.type,
          icon: <PaymentMethodIcon method={target.method} className="size-4" />,
          label: target.method.label,
        }))}
      />
      <GenericPaymentContent key={type} method={method} target={{ authority: address }} />
    </div>
  );
}
