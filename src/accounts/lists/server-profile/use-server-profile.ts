import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import {
  buildServerProfileLabel,
  newestServerProfileLabel,
  SERVER_LABEL_KIND,
  SERVER_LABEL_NAMESPACE,
  type ServerProfileFields,
  type ServerProfileLabel,
} from './server-profile-label.ts';

/** What somebody is called on one server. */
const serverProfileQueryKey = (relay = '', pubkey = '') => ['server-profile', relay, pubkey] as const;

const MESSAGES = messageDescriptorMap({
  notLoggedIn: {
    id: 'useServerProfile.notLoggedIn',
    defaultMessage: 'You must be logged in to set a server nickname.',
  },
  noServer: { id: 'useServerProfile.noServer', defaultMessage: 'No server selected.' },
});

const STALE_MS = 300_000;
const KEPT_MS = 600_000;
const TIMEOUT_MS = 8_000;

/** What somebody is called on a server; null when they have set nothing there. */
export function useServerProfileLabel(relay: string | undefined, pubkey: string | undefined) {
  const { nostr } = useNostr();
  return useQuery({
    queryKey: serverProfileQueryKey(relay, pubkey),
    queryFn: async ({ signal }): Promise<ServerProfileLabel | null> => {
      if (!relay || !pubkey) return null;
      const filter = {
        kinds: [SERVER_LABEL_KIND],
        authors: [pubkey],
        '#L': [SERVER_LABEL_NAMESPACE],
        '#r': [relay],
      };
      const stop = AbortSignal.any([signal, AbortSignal.timeout(TIMEOUT_MS)]);
      const events = await nostr.relay(relay).query([filter], { signal: stop });
      return newestServerProfileLabel(events, pubkey, relay) ?? null;
    },
    enabled: Boolean(relay && pubkey),
    staleTime: STALE_MS,
    gcTime: KEPT_MS,
  });
}

/** Sets what the signed-in account is called on a server. */
export function useServerProfile(relay: string | undefined) {
  const { user } = useContext(CurrentUserContext);
  const { mutateAsync: publish } = useNostrPublish();
  const queryClient = useQueryClient();
  return useMutation({
    networkMode: 'always',
    mutationFn: async (profile: ServerProfileFields): Promise<ServerProfileLabel> => {
      if (!user) throw new Error(translate(MESSAGES.notLoggedIn));
      if (!relay) throw new Error(translate(MESSAGES.noServer));
      const { label, tags } = buildServerProfileLabel(user.pubkey, relay, profile);
      await publish({ kind: SERVER_LABEL_KIND, tags, relay });
      queryClient.setQueryData<ServerProfileLabel>(serverProfileQueryKey(relay, user.pubkey), label);
      return label;
    },
  });
}
