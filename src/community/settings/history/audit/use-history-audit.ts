import { useEffect, useRef, useState } from 'react';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { Community } from '#src/community/protocol/types.ts';
import type { HistoryExportChoice } from '../export/types.ts';
import { type HistoryAuditProgress, runHistoryAudit } from './run-history-audit.ts';
import type { HistoryAuditReport } from './types.ts';

const FAILED = messageDescriptor({ id: 'useHistoryAudit.failed', defaultMessage: 'The history audit failed.' });

type HistoryAudit =
  | { readonly status: 'idle' }
  | { readonly status: 'running'; readonly progress: HistoryAuditProgress }
  | { readonly status: 'done'; readonly report: HistoryAuditReport; readonly choice: HistoryExportChoice }
  | { readonly status: 'failed'; readonly error: string };

/** Only one run at a time. Aborted on unmount. */
export function useHistoryAudit(community: Community) {
  const { nostr } = useNostr();
  const [audit, setAudit] = useState<HistoryAudit>({ status: 'idle' });
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);

  const run = async (choice: HistoryExportChoice) => {
    running.current?.abort();
    const controller = new AbortController();
    running.current = controller;
    const { signal } = controller;
    const show = (next: HistoryAudit) => {
      if (!signal.aborted) setAudit(next);
    };
    const onProgress = (progress: HistoryAuditProgress) => show({ status: 'running', progress });
    try {
      const report = await runHistoryAudit(nostr, community, { ...choice, onProgress, signal });
      show({ status: 'done', report, choice });
    } catch (error) {
      show({ status: 'failed', error: reasonOr(error, translate(FAILED)) });
    }
  };
  const cancel = () => {
    running.current?.abort();
    setAudit({ status: 'idle' });
  };
  return { audit, run, cancel };
}
