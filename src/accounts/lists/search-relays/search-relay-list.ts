// The relays that an account searches. Some of them may be nobody's business but its own.
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import type { NostrEvent, Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { translate } from '#src/i18n/translate.ts';
import { changeList } from '../own/change-list.ts';
import { relayTagUrls, tagsWithout, type ListTag } from '../own/list-tags.ts';
import { openPrivateTags, sealPrivateTags } from '../own/private-tags.ts';
import { readList, type ListAccess } from '../own/read-list.ts';
import type { ListCache, ListData } from '../own/use-own-list.ts';

const SEARCH_RELAY_LIST_KIND = 10_007;
const LIST_NAME = 'search relay list';
const READ_TIMEOUT_MS = 6_000;

const UNCONFIRMED = {
  id: 'useSearchRelayList.unconfirmed',
  defaultMessage: 'Could not confirm your current search-relay list; no changes were published',
};
const DECRYPT_FAILED = {
  id: 'useSearchRelayList.decryptFailed',
  defaultMessage: 'Your private search-relay list could not be decrypted; no changes were published',
};

export interface PrivateRelayList {
  /** The public ones first. */
  readonly relays: readonly RelayUrl[];
  readonly publicRelays: readonly RelayUrl[];
  readonly privateRelays: readonly RelayUrl[];
  /** Everything that the private part holds. */
  readonly privateTags: readonly ListTag[];
  readonly decryptFailed: boolean;
}

export type SearchRelayListData = ListData & PrivateRelayList;

export async function readPrivateRelayList(event: Rumor | undefined, signer: Signer): Promise<PrivateRelayList> {
  const part = await openPrivateTags(event, signer, LIST_NAME);
  const publicRelays = relayTagUrls(event?.tags ?? []);
  const privateTags = part?.tags ?? [];
  const privateRelays = relayTagUrls(privateTags);
  const relays = [...new Set([...publicRelays, ...privateRelays])];
  return { relays, publicRelays, privateRelays, privateTags, decryptFailed: !part?.isList };
}

export async function loadSearchRelayList(
  access: ListAccess,
  cached: SearchRelayListData | undefined,
  signal?: AbortSignal,
): Promise<SearchRelayListData> {
  const options = { timeoutMs: READ_TIMEOUT_MS, signal, known: cached?.event };
  const { newest } = await readList(access, SEARCH_RELAY_LIST_KIND, options);
  const list = await readPrivateRelayList(newest, access.user.signer);
  return list.decryptFailed && cached && !cached.decryptFailed ? cached : { event: newest ?? null, ...list };
}

/** Relays that were private stay so. Resolves with the relays as they were published. */
export async function publishSearchRelayList(
  access: ListAccess,
  cache: ListCache<SearchRelayListData>,
  urls: readonly string[],
): Promise<{ readonly event: NostrEvent; readonly relays: readonly RelayUrl[] }> {
  const relays = normalizeRelayList(urls);
  let published: PrivateRelayList | undefined;
  const event = await changeList(access, {
    kind: SEARCH_RELAY_LIST_KIND,
    unconfirmed: UNCONFIRMED,
    known: () => cache.get()?.event,
    edit: async ({ newest }) => {
      const current = await readPrivateRelayList(newest, access.user.signer);
      if (current.decryptFailed) throw new Error(translate(DECRYPT_FAILED));
      published = splitRelays(relays, current, Boolean(newest?.content));
      const { privateTags, publicRelays } = published;
      return {
        tags: [...tagsWithout(newest, 'relay'), ...publicRelays.map((url) => ['relay', url])],
        content: privateTags.length > 0 ? await sealPrivateTags(privateTags, access.user, DECRYPT_FAILED) : '',
      };
    },
    keep: (edition, { isComplete }) => {
      if (published) cache.set({ event: edition, ...published }, isComplete);
    },
  });
  return { event, relays };
}

/** New relays become private only in a list that has no public ones. */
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
