// The relays that an account uses for searches. Some of them may be private.
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { relayTagUrls, type ListTag } from '../own/list-tags.ts';
import { openPrivateTags } from '../own/private-tags.ts';
import { readList, type ListAccess } from '../own/read-list.ts';
import type { ListData } from '../own/use-own-list.ts';

export const SEARCH_RELAY_LIST_KIND = 10_007;
const LIST_NAME = 'search relay list';
const READ_TIMEOUT_MS = 6_000;

export interface PrivateRelayList {
  /** Public relays first. */
  readonly relays: readonly RelayUrl[];
  readonly publicRelays: readonly RelayUrl[];
  readonly privateRelays: readonly RelayUrl[];
  /** All tags in the private part. */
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
  const options = { isShown: true, timeoutMs: READ_TIMEOUT_MS, signal, known: cached?.event };
  const { newest } = await readList(access, SEARCH_RELAY_LIST_KIND, options);
  const list = await readPrivateRelayList(newest, access.user.signer);
  return list.decryptFailed && cached && !cached.decryptFailed ? cached : { event: newest ?? null, ...list };
}
