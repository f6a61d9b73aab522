import { useState, type ReactNode } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import type { TimelineMessage, TimelineTransport } from '../timeline/fold/types.ts';
import { proofSenderOf } from './proof-sender-of.ts';

const ZapDialog = lazyPart('elsewhere', async () => (await import('./zap-dialog.tsx')).ZapDialog);

export interface ZapOffer {
  /** Undefined if zaps aren't available. Keeps its identity while the conversation is open. */
  readonly onZap: ((message: TimelineMessage) => void) | undefined;
  readonly dialog: ReactNode;
}

export function useZapDialog(transport: TimelineTransport): ZapOffer {
  const { canWrite, sendZap, zapsFor } = transport;
  const isOn = useSetting('zapsEnabled');
  const [target, setTarget] = useState<TimelineMessage>();
  const close = () => setTarget(undefined);
  // If zaps are counted by proofs within the conversation, users who can't write can't submit any.
  const isOffered = isOn && zapsFor && (canWrite || !sendZap);
  return {
    onZap: isOffered ? setTarget : undefined,
    dialog: target && (
      <AskedPart onFailure={close}>
        <ZapDialog
          key={target.id}
          target={target}
          sendZap={proofSenderOf(transport)}
          mayComment={transport.mayCommentZap?.(target.id)}
          onDone={close}
        />
      </AskedPart>
    ),
  };
}
