import { useContext, useEffect } from 'react';
import { useNostr } from '../relay/nostr-provider.tsx';
import { CurrentUserContext } from './current-user-context.ts';
import { startOutboxRetry } from './outbox-retry.ts';
import { publishTimeoutFor } from './publish-timeout.ts';
import type { ReportRefused } from './send-outbox.ts';

/** Sends the events in the outbox while it is mounted. */
export function OutboxRetry({ report }: { readonly report?: ReportRefused }): null {
  const { nostr } = useNostr();
  const { user, users } = useContext(CurrentUserContext);
  const timeoutMs = publishTimeoutFor(user?.method);
  useEffect(() => {
    const accounts = users.map(({ pubkey }) => pubkey);
    return startOutboxRetry(nostr, timeoutMs, report, accounts);
  }, [nostr, timeoutMs, report, users]);
  return null;
}
