import { useEffect } from 'react';
import { parseCommunityId } from '#src/core/contracts/ids.ts';
import { useBootSettled } from '#src/core/sync/boot-settled.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import { prepareMessageTexts } from '#src/community/sync/store/message-texts.ts';

/** By then, the page has loaded what arrived while it was closed. */
const QUIET_MS = 20_000;

/** Prepares the search index of long histories in advance. */
export function MessageTextsAhead(): null {
  const isQuiet = useDelayedFlag(useBootSettled(), QUIET_MS);
  const ids = useSavedCommunityEntries().map(({ community_id }) => community_id);
  const signature = isQuiet ? ids.join() : '';
  useEffect(() => {
    let isStopped = false;
    // Sequential, because each index is held in memory while it is being built.
    const prepare = async () => {
      for (const id of signature.split(',').flatMap((text) => parseCommunityId(text) ?? [])) {
        if (isStopped) return;
        await prepareMessageTexts(id).catch(() => {}); // The next visit tries again.
      }
    };
    void prepare();
    return () => {
      isStopped = true;
    };
  }, [signature]);
  return null;
}
