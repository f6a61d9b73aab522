import { useContext, useEffect } from 'react';
import { useNostr } from '../relay/nostr-provider.tsx';
import { CurrentUserContext } from './current-user-context.ts';
import { startOutboxRetry } from './outbox-retry.ts';
import { publishTimeoutFor } from './publish-to-relay-set.ts';
import type { ReportRefused } from './send-outbox.ts';

/** Sends the events in the outbox while it is mounted. */
export function OutboxRetry({ report }: { readonly report?: ReportRefused }): null {
  const { nostr } = useNostr();
  const { user } = useContext(CurrentUserContext);
  const timeoutMs = publishTimeoutFor(user?.method);
  useEffect(() => startOutboxRetry(nostr, timeoutMs, report), [nostr, timeoutMs, report]);
  return null;
}
