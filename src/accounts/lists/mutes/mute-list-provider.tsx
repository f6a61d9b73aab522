import { skipToken, useQuery } from '@tanstack/react-query';
import type { ReactNode } from 'react';
import { localBlocksName, muteListCopyName } from '#src/core/names/kv-prefixes.ts';
import { MuteListContext, type MuteListState } from '#src/core/profiles/mute-list-context.ts';
import { useFolded } from '../own/use-folded.ts';
import { useListAccess } from '../own/use-list-access.ts';
import { loadMuteList, muteListKey } from './load-mute-list.ts';
import { type LocalBlocks, withLocalBlocks } from './local-blocks.ts';
import { parseMuteListCopy } from './mute-list-copy.ts';

const STALE_MS = 300_000;
const NOBODY: readonly string[] = [];

/** Provides the users blocked by the signed-in account, so that they are hidden everywhere. */
export const MuteListProvider = ({ children }: { readonly children: ReactNode }) => (
  <MuteListContext value={useMuteListLoader()}>{children}</MuteListContext>
);

function useMuteListLoader(): MuteListState {
  const access = useListAccess();
  const pubkey = access?.user.pubkey;
  const stored = useFolded<unknown>(pubkey && muteListCopyName(pubkey));
  const localBlocks = useFolded<LocalBlocks>(pubkey && localBlocksName(pubkey));
  const copy = stored === undefined || localBlocks === undefined ? undefined : parseMuteListCopy(stored);
  const { data } = useQuery({
    queryKey: muteListKey(pubkey, access?.relays),
    queryFn: access ? ({ signal }) => loadMuteList(access, signal) : skipToken,
    staleTime: STALE_MS,
  });
  const pubkeys = data?.pubkeys ?? copy?.pubkeys ?? NOBODY;
  return {
    mutedPubkeys: withLocalBlocks(pubkeys, localBlocks ?? {}),
    ready: !access || data !== undefined || copy !== undefined,
    wireReady: !access || data?.wireReady === true,
    configReady: !access || data?.configReady === true || copy?.version !== undefined,
    isUnreadable: data?.isUnreadable,
  };
}
