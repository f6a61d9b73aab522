import { Check } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuTrigger,
} from '#src/shell/ui/menus/dropdown-menu.tsx';
import type { FeeEstimates } from './explorer.ts';
import { distinctFeeTiers, feeRate, type FeeTier } from './fee-tiers.ts';

const TEXTS = messageDescriptorMap({
  fee: { id: 'onchainZapContent.feeEstimate', defaultMessage: 'Fee ≈ {fee}' },
  pending: { id: 'onchainZapContent.feePending', defaultMessage: 'Fee …' },
  rate: { id: 'onchainZapContent.feeRate', defaultMessage: '{rate} sat/vB' },
});
const TIERS = messageDescriptorMap({
  fastest: { id: 'onchainZapContent.fee.fastest', defaultMessage: '~10 min' },
  halfHour: { id: 'onchainZapContent.fee.halfHour', defaultMessage: '~30 min' },
  hour: { id: 'onchainZapContent.fee.hour', defaultMessage: '~1 hour' },
  economy: { id: 'onchainZapContent.fee.economy', defaultMessage: '~1 day' },
});

interface FeeButtonProps {
  /** Undefined while unknown. */
  readonly fee: string | undefined;
  readonly tier: FeeTier;
  readonly estimates: FeeEstimates | undefined;
  readonly disabled: boolean;
  readonly onPick: (tier: FeeTier) => void;
}

/** The network fee, and a choice of how soon the payment arrives. */
export function FeeButton({ disabled, estimates, fee, onPick, tier }: FeeButtonProps) {
  const { formatMessage } = useAppIntl();
  return (
    <DropdownMenu>
      <DropdownMenuTrigger disabled={disabled} className="-mx-2 rounded-md px-2 py-1 hover:bg-wash-2">
        {fee === undefined ? formatMessage(TEXTS.pending) : formatMessage(TEXTS.fee, { fee })}
        {' · '}
        {formatMessage(TIERS[tier])}
      </DropdownMenuTrigger>
      <DropdownMenuContent align="start">
        {distinctFeeTiers(estimates).map((each) => (
          <DropdownMenuItem key={each} onSelect={() => onPick(each)}>
            <Check aria-hidden className={each === tier ? '' : 'invisible'} />
            {formatMessage(TIERS[each])}
            <span className="num ms-auto ps-6 text-muted-foreground">
              {formatMessage(TEXTS.rate, { rate: estimates ? feeRate(each, estimates) : 0 })}
            </span>
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  );
}
