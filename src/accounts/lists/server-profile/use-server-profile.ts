import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import type { RequestTurn } from '#src/core/contracts/relay.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { deleteOutboxRecord } from '#src/core/publish/outbox.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { isSilence, relayRejectionText } from '#src/core/relay/relay-rejection-text.ts';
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

/** The first part of each of these query keys. */
export const SERVER_PROFILES_KEY = 'server-profile';

/** A user's nickname on one server. */
const serverProfileQueryKey = (relay = '', pubkey = '') => [SERVER_PROFILES_KEY, relay, pubkey] as const;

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
/** It can take half a minute until the request is sent. */
const LATER_TIMEOUT_MS = 45_000;

/** A user's nickname on a server; null when none is set. */
export function useServerProfileLabel(relay: string | undefined, pubkey: string | undefined, turn?: RequestTurn) {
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
      const stop = AbortSignal.any([signal, AbortSignal.timeout(turn ? LATER_TIMEOUT_MS : TIMEOUT_MS)]);
      const events = await nostr.relay(relay).query([filter], { signal: stop, turn });
      return newestServerProfileLabel(events, pubkey, relay) ?? null;
    },
    enabled: Boolean(relay && pubkey),
    staleTime: STALE_MS,
    gcTime: KEPT_MS,
  });
}

/** Sets the signed-in account's nickname on a server. */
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
      await publish({ kind: SERVER_LABEL_KIND, tags, relay }).catch(refuseUnlessQueued);
      queryClient.setQueryData<ServerProfileLabel>(serverProfileQueryKey(relay, user.pubkey), label);
      return label;
    },
  });
}

/** A server that was unreachable gets the event later. One that refuses it isn't tried again. */
async function refuseUnlessQueued(error: unknown): Promise<void> {
  if (!isPublishQueuedError(error)) throw error;
  if (isSilence(error.cause)) return;
  await deleteOutboxRecord(error.event.id).catch(() => {}); // The server would refuse it again.
  throw new Error(relayRejectionText(error.cause), { cause: error });
}
