import { type QueryClient, useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { forgetUnopenedRoots } from '#src/accounts/settings/keys/read-settings-root.ts';
import { SETTINGS_ROOTS_KEY, useSettingsKeys } from '#src/accounts/settings/keys/use-settings-keys.ts';
import { ALL_SELF_STATE_QUERY_KEYS } from '#src/accounts/settings/live/self-state.ts';
import { selfStateRelays } from '#src/core/config/account-relays.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { authorQueryKey } from '#src/core/profiles/author-profile.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { SetupAccess } from './copy-setup.ts';

/**
 * For actions that read or change the whole setup of the signed-in account. All affected queries are refreshed
 * afterwards, even if the action has failed halfway. Without an account it rejects with `notLoggedIn`.
 */
export function useSetupAction(
  notLoggedIn: MessageDescriptor,
): <Result>(act: (access: SetupAccess) => Promise<Result>) => Promise<Result> {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const settings = useAppContext();
  const { keys } = useSettingsKeys();
  return async (act) => {
    if (!user) throw new Error(translate(notLoggedIn));
    forgetUnopenedRoots();
    const relays = selfStateRelays(settings.getConfig(), user.pubkey);
    try {
      return await act({ pool, store: await eventStore, user, keys, relays, queryClient, settings });
    } finally {
      void readAgain(queryClient, user.pubkey);
    }
  };
}

async function readAgain(queryClient: QueryClient, pubkey: string): Promise<void> {
  // First, because all documents are read with the keys known by then.
  await queryClient.invalidateQueries({ queryKey: SETTINGS_ROOTS_KEY });
  for (const queryKey of [...ALL_SELF_STATE_QUERY_KEYS, authorQueryKey(pubkey)]) {
    void queryClient.invalidateQueries({ queryKey });
  }
}
