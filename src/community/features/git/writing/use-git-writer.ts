import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { GitWriter } from './git-actions.ts';

/** Returns a function that collects what is needed to publish to a repository's relays. */
export function useGitWriter(): (relays: readonly RelayUrl[]) => GitWriter {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const { user } = useCurrentUser();
  return (relays) => ({ nostr, eventStore, user, relays });
}
