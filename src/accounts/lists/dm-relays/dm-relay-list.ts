// The relays on which an account wants to receive private messages (NIP-17).
import type { Rumor } from '#src/core/contracts/events.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { relayTagUrls } from '../own/list-tags.ts';
import { readList, type ListAccess } from '../own/read-list.ts';
import type { ListData } from '../own/use-own-list.ts';

export const DM_RELAY_LIST_KIND = 10_050;
const READ_TIMEOUT_MS = 6_000;

export interface DmRelayListData extends ListData {
  readonly relays: readonly RelayUrl[];
  /** Whether every relay has answered. */
  readonly wireReady: boolean;
}

export const dmRelayListUrls = (event: Pick<Rumor, 'tags'> | null | undefined): RelayUrl[] =>
  relayTagUrls(event?.tags ?? []);

export async function loadDmRelayList(
  access: ListAccess,
  cached: DmRelayListData | undefined,
  signal?: AbortSignal,
): Promise<DmRelayListData> {
  const options = { isShown: true, timeoutMs: READ_TIMEOUT_MS, signal, known: cached?.event };
  const { newest, isComplete } = await readList(access, DM_RELAY_LIST_KIND, options);
  return { event: newest ?? null, relays: dmRelayListUrls(newest), wireReady: isComplete };
}
