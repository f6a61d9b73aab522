import { useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { sleep } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { tagValues } from '#src/core/nostr/tags.ts';
import { VELK_DM_OPEN_KIND, VELK_DM_VISIBILITY_KIND } from '#src/core/nostr/velk-kinds.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { newestOf } from '../model/newest-by.ts';
import { groupIdOf } from '../model/relay-group.ts';
import { signedByRelay } from '../model/relay-key.ts';
import { relayGroupsKey } from './group-keys.ts';
import { useGroupWrite } from './use-group-write.ts';
import { useRelayEvents } from './use-relay-events.ts';
import { useRelayKey } from './use-relay-key.ts';

const MESSAGES = messageDescriptorMap({
  signIn: { id: 'useVelkDms.signIn', defaultMessage: 'Sign in to start a conversation.' },
  notLocated: {
    id: 'useVelkDms.notLocated',
    defaultMessage: "The conversation was created but couldn't be located yet.",
  },
});

const READ_TIMEOUT_MS = 6_000;
const TRIES = 5;
const PAUSE_MS = 400;
const NONE: ReadonlySet<string> = new Set();

/**
 * Opens the direct conversation with a user on a workspace server, which creates a hidden group for it. Resolves to the
 * group's id; rejects with a message for the user.
 */
export function useVelkDms(relayUrl: RelayUrl): (pubkey: string) => Promise<string> {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  const me = useContext(CurrentUserContext).user?.pubkey;
  const relayKey = useRelayKey(relayUrl);
  const write = useGroupWrite(relayUrl);
  return async (pubkey) => {
    if (!me) throw new Error(translate(MESSAGES.signIn));
    await write({ kind: VELK_DM_OPEN_KIND, tags: [['p', pubkey]] });
    const members = new Set([me, pubkey]);
    const groups = { kinds: [GROUP_METADATA_KIND], limit: 200, ...(relayKey && { authors: [relayKey] }) };
    for (let attempt = 1; attempt <= TRIES; attempt++) {
      // Not every server can find groups by their members, so the newest groups are searched as well.
      const found = await nostr
        .relay(relayUrl)
        .query([{ ...groups, '#p': [me] }, groups], { timeoutMs: READ_TIMEOUT_MS });
      const id = found
        .filter(({ tags }) => isConversationOf(tags, members))
        .flatMap((event) => groupIdOf(event) ?? [])[0];
      if (id) {
        void queryClient.invalidateQueries({ queryKey: relayGroupsKey(relayUrl) });
        return id;
      }
      await sleep(PAUSE_MS * attempt);
    }
    throw new Error(translate(MESSAGES.notLocated));
  };
}

function isConversationOf(tags: readonly (readonly string[])[], members: ReadonlySet<string>): boolean {
  const people = tagValues(tags, 'p');
  const isHidden = tags.some(([name]) => name === 'hidden');
  return isHidden && people.length === members.size && people.every((pubkey) => members.has(pubkey));
}

/** The direct conversations that the signed-in account has hidden from its list. */
export function useVelkDmVisibility(relayUrl: RelayUrl | undefined): ReadonlySet<string> {
  const me = useContext(CurrentUserContext).user?.pubkey;
  const relayKey = useRelayKey(relayUrl);
  const { data: lists = [] } = useRelayEvents({
    queryKey: ['velk', 'dm-visibility', relayUrl, me],
    relay: relayUrl,
    filter: me && {
      kinds: [VELK_DM_VISIBILITY_KIND],
      '#p': [me],
      limit: 1,
      ...(relayKey && { authors: [relayKey] }),
    },
    freshMs: 60_000,
  });
  const newest = newestOf(signedByRelay(lists, relayKey));
  return newest ? new Set(tagValues(newest.tags, 'h')) : NONE;
}
