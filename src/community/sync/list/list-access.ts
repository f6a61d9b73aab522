import type { QueryClient } from '@tanstack/react-query';
import { DEFAULT_COMMUNITY_RELAYS } from '#src/core/config/relays.ts';
import type { SignedInUser } from '#src/core/contracts/account.ts';
import type { NostrFilter, Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { communityListKey } from '#src/core/names/query-keys.ts';
import { readDeviceCopy } from './device-copy.ts';
import type { CommunityListQueryData } from './types.ts';

export const COMMUNITY_LIST_FRAGMENT_KIND = 33_302;
export const MAX_FRAGMENTS = 4_096;

/** Whose list it is, where it is written, and where the screens read it. */
export interface ListAccess {
  readonly pool: RelayPool;
  readonly user: SignedInUser;
  readonly queryClient: QueryClient;
  /** Where the account keeps its own state. Without any the list is only read. */
  readonly relays: readonly RelayUrl[];
  /** Events of the list that the device has stored. */
  readonly localEvents?: readonly Rumor[];
}

export const wholeListFilter = (pubkey: Pubkey): NostrFilter => ({
  kinds: [COMMUNITY_LIST_FRAGMENT_KIND],
  authors: [pubkey],
  limit: MAX_FRAGMENTS,
});

/** The relays whose answer counts: what the others hold may be old or nothing. */
export const listHomeRelays = ({ relays }: Pick<ListAccess, 'relays'>): readonly RelayUrl[] =>
  relays.length > 0 ? relays : DEFAULT_COMMUNITY_RELAYS;

export const getListData = ({ queryClient, user }: ListAccess): CommunityListQueryData | undefined =>
  queryClient.getQueryData<CommunityListQueryData>(communityListKey(user.pubkey));

export const setListData = ({ queryClient, user }: ListAccess, data: CommunityListQueryData): void =>
  void queryClient.setQueryData<CommunityListQueryData>(communityListKey(user.pubkey), data);

/** What this device knows of the list: on its screens, else in its own copy. */
export async function knownListData(access: ListAccess): Promise<CommunityListQueryData | undefined> {
  // A copy that does not open now can't be shown, and it stays as it is.
  return getListData(access) ?? (await readDeviceCopy(access.user.pubkey).catch(() => undefined));
}
