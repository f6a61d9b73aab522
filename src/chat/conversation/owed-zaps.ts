import { useEffect } from 'react';
import { startLate } from '#src/core/start-late.ts';
import { lazyModule } from '#src/core/waves.ts';
import { useAnnounceZap } from '#src/wallet/bitcoin/announce-zap.ts';
import { usePayer } from '#src/wallet/payments/use-payer.ts';
import type { TimelineTransport } from '../timeline/fold/types.ts';
import { proofSenderOf } from './proof-sender-of.ts';
import { useSteady } from './use-steady.ts';

const loadWatching = lazyModule('elsewhere', () => import('#src/wallet/payments/watch-owed-proofs.ts'));

/** Reports payments for messages of the open conversation that couldn't be reported when they were made. */
export function OwedZaps({ transport }: { readonly transport: TimelineTransport }): null {
  const payer = usePayer();
  const has = useSteady(({ id }: { readonly id: string }) => transport.messages.some((message) => message.id === id));
  const announce = useAnnounceZap();
  const sendProof = useSteady(
    transport.sendZap ? (transport.canWrite ? proofSenderOf(transport) : undefined) : announce,
  );
  const { isLoading } = transport;
  useEffect(() => {
    if (!payer || !sendProof || isLoading) return undefined;
    return startLate(loadWatching.ahead().then((module) => () => module.watchOwedProofs(payer, { has, sendProof })));
  }, [has, isLoading, payer, sendProof]);
  return null;
}
