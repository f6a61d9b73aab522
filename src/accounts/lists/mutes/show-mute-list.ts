import type { QueryClient } from '@tanstack/react-query';
import type { ListAccess } from '../own/read-list.ts';
import { muteListKey, type MuteListData } from './load-mute-list.ts';

/** Shows a list that has just been published, until it is read again. */
export async function showMuteList(
  queryClient: QueryClient,
  { relays, user }: ListAccess,
  pubkeys: readonly string[],
): Promise<void> {
  const queryKey = muteListKey(user.pubkey, relays);
  await queryClient.cancelQueries({ queryKey });
  queryClient.setQueryData<MuteListData>(queryKey, { pubkeys, wireReady: false, configReady: true });
}
