import { useQueryClient } from '@tanstack/react-query';
import { useRef } from 'react';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import { CREATE_GROUP_KIND } from '../model/group-kinds.ts';
import { relayGroupsKey } from './group-keys.ts';
import { readGroupMetadata, waitForGroupMetadata } from './read-group-metadata.ts';
import { useGroupWrite } from './use-group-write.ts';

const NOT_CREATED = {
  id: 'useGroupModeration.groupNotCreated',
  defaultMessage: "The server accepted the request but didn't create the channel. It may not support NIP-29 groups.",
};

export interface NewGroup {
  /** A random id. A retry must use the same one. */
  readonly groupId: string;
  readonly extraTags?: readonly string[][];
  /** Checks that the relay has created the group, signed with its key if that is known. */
  readonly verify?: { readonly relaySelf?: Pubkey | undefined };
}

/** Creates a group. Called again after a failure, it continues where it stopped. */
export function useCreateGroup(relayUrl: RelayUrl): (group: NewGroup) => Promise<void> {
  const { nostr } = useNostr();
  const write = useGroupWrite(relayUrl);
  const queryClient = useQueryClient();
  const requests = useRef<Readonly<Record<string, 'sent' | 'taken'>>>({});
  return async ({ extraTags = [], groupId, verify }) => {
    const relay = nostr.relay(relayUrl);
    const request = requests.current[groupId];
    const note = (state: 'sent' | 'taken') => (requests.current = { ...requests.current, [groupId]: state });
    if (request !== 'taken') {
      note('sent');
      try {
        await write({ kind: CREATE_GROUP_KIND, tags: [['h', groupId], ...extraTags] });
      } catch (error) {
        // The first request may have been accepted although its answer was lost.
        const isThere = request && (await readGroupMetadata(relay, groupId, verify?.relaySelf).catch(() => undefined));
        if (!isThere) throw error;
      }
      note('taken');
    }
    if (verify && !(await waitForGroupMetadata(relay, groupId, verify.relaySelf))) {
      throw new Error(translate(NOT_CREATED));
    }
    void queryClient.invalidateQueries({ queryKey: relayGroupsKey(relayUrl) });
  };
}
