import { useQueryClient } from '@tanstack/react-query';
import { useRef } from 'react';
import { sleep } from '#src/core/clock.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { GROUP_METADATA_KIND } from '#src/core/nostr/kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { translate } from '#src/i18n/translate.ts';
import {
  CREATE_GROUP_INVITE_KIND,
  DELETE_GROUP_EVENT_KIND,
  DELETE_GROUP_KIND,
  EDIT_GROUP_KIND,
  PUT_USER_KIND,
  REMOVE_USER_KIND,
} from '../model/group-kinds.ts';
import { groupMessagesKey, velkMessagesKey } from '../messages/message-keys.ts';
import { type GroupMetadataPatch, groupMetadataTags, lostChanges } from '../model/group-metadata-tags.ts';
import { GROUP_STATE_KINDS } from '../model/group-state.ts';
import { newestOf } from '../model/newest-by.ts';
import { signedByRelay } from '../model/relay-key.ts';
import { groupKey, membershipKey, relayGroupsKey } from './group-keys.ts';
import { readGroupMetadata } from './read-group-metadata.ts';
import { useGroupWrite } from './use-group-write.ts';
import { useRelayKey } from './use-relay-key.ts';

const NOT_READ = {
  id: 'useGroupModeration.notRead',
  defaultMessage: 'The server did not say how the channel is set up now, so nothing was changed. Try again.',
};

/** The pauses before each check whether a change of the group has persisted. */
const RETRY_PAUSES_MS = [500, 2_000];

export interface GroupEdit {
  /** Only the fields to change. */
  readonly patch: GroupMetadataPatch;
  /** The metadata that the patch applies to. Without it the relay is queried, which is safer. */
  readonly current?: Pick<Rumor, 'tags'> | undefined;
}

/** What admins can ask a group's relay to do. Each function rejects with the relay's reason. */
export interface GroupModeration {
  readonly putUser: (change: { pubkey: Pubkey; roles?: readonly string[] }) => Promise<NostrEvent>;
  readonly removeUser: (change: { pubkey: Pubkey; reason?: string }) => Promise<NostrEvent>;
  readonly deleteEvent: (change: { eventId: string; reason?: string }) => Promise<NostrEvent>;
  readonly editMetadata: (edit: GroupEdit) => Promise<NostrEvent>;
  readonly deleteGroup: (change?: { reason?: string }) => Promise<NostrEvent>;
  readonly createInvite: (invite: { code: string }) => Promise<NostrEvent>;
}

export function useGroupModeration(relayUrl: RelayUrl, groupId: string): GroupModeration {
  const { nostr } = useNostr();
  const eventStore = useEventStore();
  const queryClient = useQueryClient();
  const relayKey = useRelayKey(relayUrl);
  const writeEvent = useGroupWrite(relayUrl);
  const lastEdit = useRef<GroupEdit>(undefined);

  const write = (kind: number, tags: readonly string[][], content = '') =>
    writeEvent({ kind, content, tags: [['h', groupId], ...tags] });
  const refresh = (...queryKeys: readonly (readonly string[])[]) => {
    for (const queryKey of queryKeys) void queryClient.invalidateQueries({ queryKey });
  };
  const refreshGroup = () =>
    refresh(groupKey(relayUrl, groupId), relayGroupsKey(relayUrl), membershipKey(relayUrl, groupId));
  const change = async (...request: Parameters<typeof write>) => {
    const event = await write(...request);
    refreshGroup();
    return event;
  };
  const readMetadata = () => readGroupMetadata(nostr.relay(relayUrl), groupId, relayKey);
  /**
   * The cached metadata, for a relay that returns nothing because it has just lost the user's login. New groups have
   * none.
   */
  const knownMetadata = () => {
    const state = queryClient.getQueryData<readonly Rumor[]>(groupKey(relayUrl, groupId)) ?? [];
    return newestOf(signedByRelay(state, relayKey).filter(({ kind }) => kind === GROUP_METADATA_KIND));
  };

  /**
   * Another admin may have changed the group at the same moment, and overwritten this change with the old values. It is
   * then written again.
   */
  const keepChanges = async (edit: GroupEdit, before: Pick<Rumor, 'tags'>) => {
    for (const pauseMs of RETRY_PAUSES_MS) {
      await sleep(pauseMs);
      const now = await readMetadata();
      if (lastEdit.current !== edit) return;
      const lost = now && lostChanges(edit.patch, before.tags, now.tags);
      if (lost && Object.keys(lost).length > 0) await change(EDIT_GROUP_KIND, groupMetadataTags(lost, now));
    }
    refreshGroup(); // Also shows the other admin's change.
  };

  return {
    putUser: ({ pubkey, roles = [] }) => {
      const [role] = roles;
      return change(PUT_USER_KIND, [['p', pubkey, ...roles], ...(role ? [['role', role]] : [])]);
    },
    removeUser: ({ pubkey, reason }) => change(REMOVE_USER_KIND, [['p', pubkey]], reason),
    deleteEvent: async ({ eventId, reason }) => {
      const event = await write(DELETE_GROUP_EVENT_KIND, [['e', eventId]], reason);
      refresh(groupMessagesKey(relayUrl, groupId), velkMessagesKey(relayUrl, groupId));
      return event;
    },
    editMetadata: async (edit) => {
      lastEdit.current = edit;
      const read = () =>
        readMetadata().catch((cause: unknown) => {
          throw new Error(translate(NOT_READ), { cause });
        });
      const before = edit.current ?? (await read()) ?? knownMetadata();
      const event = await change(EDIT_GROUP_KIND, groupMetadataTags(edit.patch, before));
      if (before) void keepChanges(edit, before).catch(() => {}); // The page shows the relay's final state anyway.
      return event;
    },
    deleteGroup: async ({ reason } = {}) => {
      const event = await write(DELETE_GROUP_KIND, [], reason);
      const state = [{ kinds: GROUP_STATE_KINDS, '#d': [groupId] }];
      await eventStore.then((store) => store.remove(state, { relay: relayUrl })).catch(() => {}); // Only a cached copy.
      refreshGroup();
      return event;
    },
    createInvite: ({ code }) => write(CREATE_GROUP_INVITE_KIND, [['code', code]]),
  };
}
