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

/** The account whose list it is, the relays that have it, and the query cache for the UI. */
export interface ListAccess {
  readonly pool: RelayPool;
  readonly user: SignedInUser;
  readonly queryClient: QueryClient;
  /** The relays on which the account stores its own data. If empty, the list is read-only. */
  readonly relays: readonly RelayUrl[];
  /** Events of the list stored on this device. */
  readonly localEvents?: readonly Rumor[];
}

export const wholeListFilter = (pubkey: Pubkey): NostrFilter => ({
  kinds: [COMMUNITY_LIST_FRAGMENT_KIND],
  authors: [pubkey],
  limit: MAX_FRAGMENTS,
});

/** The relays whose answers are decisive. Others may have an outdated list or none. */
export const listHomeRelays = ({ relays }: Pick<ListAccess, 'relays'>): readonly RelayUrl[] =>
  relays.length > 0 ? relays : DEFAULT_COMMUNITY_RELAYS;

export const getListData = ({ queryClient, user }: ListAccess): CommunityListQueryData | undefined =>
  queryClient.getQueryData<CommunityListQueryData>(communityListKey(user.pubkey));

export const setListData = ({ queryClient, user }: ListAccess, data: CommunityListQueryData): void =>
  void queryClient.setQueryData<CommunityListQueryData>(communityListKey(user.pubkey), data);

/** The list as known on this device: from the query cache, otherwise from the device's copy. */
export async function knownListData(access: ListAccess): Promise<CommunityListQueryData | undefined> {
  // A copy that can't be decrypted now can't be shown, and is left unchanged.
  return getListData(access) ?? (await readDeviceCopy(access.user.pubkey).catch(() => undefined));
}
