import { Bitcoin, DollarSign } from 'lucide-react';
import type { PillTab } from '#src/shell/ui/inputs/pill-tabs.tsx';
import type { Currency } from '#src/wallet/amounts.ts';

export const CURRENCY_TABS: readonly PillTab<Currency>[] = [
  { id: 'usd', label: 'USD', icon: <DollarSign aria-hidden className="size-4" /> },
  { id: 'sats', label: 'sats', icon: <Bitcoin aria-hidden className="size-4" /> },
];
