import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { changeList } from '../own/change-list.ts';
import { tagsWithout } from '../own/list-tags.ts';
import type { ListAccess } from '../own/read-list.ts';
import type { ListCache } from '../own/use-own-list.ts';
import { DM_RELAY_LIST_KIND, type DmRelayListData } from './dm-relay-list.ts';

const UNCONFIRMED = {
  id: 'useDmRelayList.unconfirmed',
  defaultMessage: 'Could not confirm your current DM relay list; no changes were published',
};

/** Resolves with the relays as they were published. */
export async function publishDmRelayList(
  access: ListAccess,
  cache: ListCache<DmRelayListData>,
  urls: readonly string[],
): Promise<readonly RelayUrl[]> {
  const relays = urls.flatMap((url) => normalizeRelayUrl(url) ?? []);
  await changeList(access, {
    kind: DM_RELAY_LIST_KIND,
    unconfirmed: UNCONFIRMED,
    known: () => cache.get()?.event,
    edit: ({ newest }) => ({
      tags: [...tagsWithout(newest, 'relay'), ...relays.map((url) => ['relay', url])],
      content: newest?.content ?? '',
    }),
    keep: (event, { isComplete }) => cache.set({ event, relays, wireReady: isComplete }, isComplete),
  });
  return relays;
}
