// Where an account wants its private messages (NIP-17).
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { changeList } from '../own/change-list.ts';
import { relayTagUrls, tagsWithout } from '../own/list-tags.ts';
import { readList, type ListAccess } from '../own/read-list.ts';
import type { ListCache, ListData } from '../own/use-own-list.ts';

export const DM_RELAY_LIST_KIND = 10_050;
const READ_TIMEOUT_MS = 6_000;

const UNCONFIRMED = {
  id: 'useDmRelayList.unconfirmed',
  defaultMessage: 'Could not confirm your current DM relay list; no changes were published',
};

export interface DmRelayListData extends ListData {
  readonly relays: readonly RelayUrl[];
  /** Every relay has answered. */
  readonly wireReady: boolean;
}

export const dmRelayListUrls = (event: Pick<Rumor, 'tags'> | null | undefined): RelayUrl[] =>
  relayTagUrls(event?.tags ?? []);

export async function loadDmRelayList(
  access: ListAccess,
  cached: DmRelayListData | undefined,
  signal?: AbortSignal,
): Promise<DmRelayListData> {
  const options = { timeoutMs: READ_TIMEOUT_MS, signal, known: cached?.event };
  const { newest, isComplete } = await readList(access, DM_RELAY_LIST_KIND, options);
  return { event: newest ?? null, relays: dmRelayListUrls(newest), wireReady: isComplete };
}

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
