import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import { notePublishedRelays } from '../../settings/live/relay-choices.ts';
import { changeList, evenIfQueued } from '../own/change-list.ts';
import { tagsWithout } from '../own/list-tags.ts';
import { sealPrivateTags } from '../own/seal-private-tags.ts';
import type { ListAccess } from '../own/read-list.ts';
import type { ListCache } from '../own/use-own-list.ts';
import { withUnseen } from '../own/with-unseen.ts';
import {
  type PrivateRelayList,
  readPrivateRelayList,
  SEARCH_RELAY_LIST_KIND,
  type SearchRelayListData,
} from './search-relay-list.ts';

const UNCONFIRMED = {
  id: 'useSearchRelayList.unconfirmed',
  defaultMessage: 'Could not confirm your current search-relay list; no changes were published',
};
const DECRYPT_FAILED = {
  id: 'useSearchRelayList.decryptFailed',
  defaultMessage: 'Your private search-relay list could not be decrypted; no changes were published',
};

/**
 * Private relays stay private. Resolves to the relays as published. `shown`: the list as the user saw it before
 * changing it.
 */
export async function publishSearchRelayList(
  access: ListAccess,
  cache: ListCache<SearchRelayListData>,
  urls: readonly string[],
  shown?: readonly string[],
): Promise<{ readonly event: NostrEvent; readonly relays: readonly RelayUrl[] }> {
  let relays: readonly RelayUrl[] = normalizeRelayList(urls);
  let published: PrivateRelayList | undefined;
  const change = changeList(access, {
    kind: SEARCH_RELAY_LIST_KIND,
    unconfirmed: UNCONFIRMED,
    known: () => cache.get()?.event,
    edit: async ({ newest }) => {
      const current = await readPrivateRelayList(newest, access.user.signer);
      if (current.decryptFailed) throw new Error(translate(DECRYPT_FAILED));
      relays = withUnseen(normalizeRelayList(urls), {
        shown: shown && normalizeRelayList(shown),
        read: cache.get()?.relays,
        published: current.relays,
      });
      published = splitRelays(relays, current, Boolean(newest?.content));
      const { privateTags, publicRelays } = published;
      return {
        tags: [...tagsWithout(newest, 'relay'), ...publicRelays.map((url) => ['relay', url])],
        content: privateTags.length > 0 ? await sealPrivateTags(privateTags, access.user, DECRYPT_FAILED) : '',
        privateTags,
      };
    },
    keep: (edition, { isComplete }) => {
      notePublishedRelays(edition);
      if (published) cache.set({ event: edition, ...published }, isComplete);
    },
  });
  const event = await evenIfQueued(change);
  return { event, relays };
}

/** New relays become private only if the list has no public ones. */
function splitRelays(
  relays: readonly RelayUrl[],
  current: PrivateRelayList,
  hasPrivatePart: boolean,
): PrivateRelayList {
  const isAllPrivate = hasPrivatePart && current.publicRelays.length === 0;
  const isPrivate = (url: RelayUrl) =>
    !current.publicRelays.includes(url) && (isAllPrivate || current.privateRelays.includes(url));
  const privateRelays = relays.filter(isPrivate);
  const others = current.privateTags.filter(([name]) => name !== 'relay');
  return {
    relays,
    publicRelays: relays.filter((url) => !isPrivate(url)),
    privateRelays,
    privateTags: [...others, ...privateRelays.map((url) => ['relay', url])],
    decryptFailed: false,
  };
}
