import { normalizeRelayList, normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { notePublishedRelays } from '../../settings/live/relay-choices.ts';
import { changeList, evenIfQueued } from '../own/change-list.ts';
import { tagsWithout } from '../own/list-tags.ts';
import type { ListAccess } from '../own/read-list.ts';
import type { ListCache } from '../own/use-own-list.ts';
import { withUnseen } from '../own/with-unseen.ts';
import { DM_RELAY_LIST_KIND, type DmRelayListData, dmRelayListUrls } from './dm-relay-list.ts';

const UNCONFIRMED = {
  id: 'useDmRelayList.unconfirmed',
  defaultMessage: 'Could not confirm your current DM relay list; no changes were published',
};

/** Resolves to the relays as published. `shown`: the list as the user saw it before changing it. */
export async function publishDmRelayList(
  access: ListAccess,
  cache: ListCache<DmRelayListData>,
  urls: readonly string[],
  shown?: readonly string[],
): Promise<readonly RelayUrl[]> {
  const chosen = urls.flatMap((url) => normalizeRelayUrl(url) ?? []);
  let relays: readonly RelayUrl[] = chosen;
  const change = changeList(access, {
    kind: DM_RELAY_LIST_KIND,
    unconfirmed: UNCONFIRMED,
    known: () => cache.get()?.event,
    edit({ newest }) {
      relays = withUnseen(chosen, {
        shown: shown && normalizeRelayList(shown),
        read: cache.get()?.relays,
        published: dmRelayListUrls(newest),
      });
      return {
        tags: [...tagsWithout(newest, 'relay'), ...relays.map((url) => ['relay', url])],
        content: newest?.content ?? '',
      };
    },
    keep: (event, { isComplete }) => {
      notePublishedRelays(event);
      cache.set({ event, relays, wireReady: isComplete }, isComplete);
    },
  });
  await evenIfQueued(change);
  return relays;
}
