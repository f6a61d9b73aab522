import { Bitcoin, Zap } from 'lucide-react';
import { cn } from '#src/shell/ui/cn.ts';
import type { PaymentMethod } from './payment-types.ts';

interface PaymentMethodIconProps {
  readonly method?: Pick<PaymentMethod, 'kind' | 'symbol'> | undefined;
  readonly className?: string;
}

/** Shows Bitcoin unless another method is given. */
export function PaymentMethodIcon({ method, className }: PaymentMethodIconProps) {
  if (!method || method.kind === 'bitcoin') return <Bitcoin className={className} aria-hidden />;
  if (method.kind === 'lightning') return <Zap className={className} aria-hidden />;
  return (
    <span className={cn('inline-flex w-4 shrink-0 items-center justify-center leading-none', className)} aria-hidden>
      {method.symbol}
    </span>
  );
}
