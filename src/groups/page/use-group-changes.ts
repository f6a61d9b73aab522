import { useQueryClient } from '@tanstack/react-query';
import { useEffect } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import {
  CALENDAR_DATE_KIND,
  CALENDAR_RSVP_KIND,
  CALENDAR_TIME_KIND,
  DELETION_KIND,
  GROUP_METADATA_KIND,
  POLL_RESPONSE_KIND,
} from '#src/core/nostr/kinds.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { calendarKey, groupKey, membershipKey, relayGroupsKey, rsvpsKey } from '../data/group-keys.ts';
import { listenToRelay } from '../messages/listen-to-relay.ts';
import { pinsKey } from '../messages/message-keys.ts';
import { DELETE_GROUP_EVENT_KIND, GROUP_PINS_KIND } from '../model/group-kinds.ts';
import { GROUP_STATE_KINDS } from '../model/group-state.ts';
import { pollVotesKey } from './use-group-polls.ts';

type KeyOf = (relay: RelayUrl, groupId: string) => readonly string[];

/** The queries to refresh after events that the relay itself writes about the group. */
const STATE = new Map<number, readonly KeyOf[]>([
  ...GROUP_STATE_KINDS.map((kind): [number, KeyOf[]] => [kind, [groupKey, membershipKey]]),
  [GROUP_METADATA_KIND, [groupKey, membershipKey, relayGroupsKey]],
  [GROUP_PINS_KIND, [pinsKey]],
]);
/** The queries to refresh after events of members other than messages. */
const CONTENT = new Map<number, readonly KeyOf[]>([
  [CALENDAR_DATE_KIND, [calendarKey]],
  [CALENDAR_TIME_KIND, [calendarKey]],
  [CALENDAR_RSVP_KIND, [rsvpsKey]],
  [POLL_RESPONSE_KIND, [pollVotesKey]],
  [DELETION_KIND, [calendarKey]],
  [DELETE_GROUP_EVENT_KIND, [calendarKey]],
]);

/** Changes that arrive together cause a single refresh. */
const GATHER_MS = 200;

/** Refreshes the open group as soon as others change something in it. */
export function useGroupChanges(relayUrl: RelayUrl, groupId: string): void {
  const { nostr } = useNostr();
  const queryClient = useQueryClient();
  useEffect(() => {
    const changed = new Set<KeyOf>();
    let timer: ReturnType<typeof setTimeout> | undefined;
    const readAgain = () => {
      timer = undefined;
      for (const keyOf of changed) void queryClient.invalidateQueries({ queryKey: keyOf(relayUrl, groupId) });
      changed.clear();
    };
    const stop = listenToRelay(nostr, relayUrl, {
      filters: () => {
        const since = nowSeconds();
        return [
          { kinds: [...STATE.keys()], '#d': [groupId], since },
          { kinds: [...CONTENT.keys()], '#h': [groupId], since },
        ];
      },
      onMessage([type, , event]) {
        if (type !== 'EVENT') return;
        for (const keyOf of STATE.get(event.kind) ?? CONTENT.get(event.kind) ?? []) changed.add(keyOf);
        timer ??= setTimeout(readAgain, GATHER_MS);
      },
    });
    return () => {
      stop();
      clearTimeout(timer);
    };
  }, [groupId, nostr, queryClient, relayUrl]);
}
