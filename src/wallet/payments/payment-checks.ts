import { useEffect } from 'react';
import { startLate } from '#src/core/start-late.ts';
import { lazyModule } from '#src/core/waves.ts';
import { usePayer } from './use-payer.ts';

const loadWatching = lazyModule('elsewhere', () => import('./watch-payments.ts'));

/** Mounted once while a user is logged in. Reports the outcome of payments that were still open. */
export function PaymentChecks(): null {
  const payer = usePayer();
  useEffect(
    () => (payer ? startLate(loadWatching.ahead().then((module) => () => module.watchPayments(payer))) : undefined),
    [payer],
  );
  return null;
}
