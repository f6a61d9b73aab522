import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { sleep } from '#src/core/clock.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRefound } from '#src/community/admin/keys/use-refound.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { invalidateControlQuery } from '#src/community/sync/control/control-rumors.ts';
import { communityFromEntry } from '#src/community/sync/list/join-material.ts';
import { useSavedCommunityEntries } from '#src/community/sync/list/use-community-entries.ts';
import {
  getReadCutPending,
  readCutPendingReady,
  subscribeReadCuts,
} from '#src/community/sync/rekey/read-cut-records.ts';
import { MODERATION_TEXTS } from './moderation-access.ts';
import { resumeBanRotation } from './rotate-keys.ts';

/** Delay after a failed attempt. Doubled each time. */
const FIRST_PAUSE_MS = 10_000;
const LONGEST_PAUSE_MS = 300_000;

/** Completes bans that a closed tab or an earlier visit left unfinished, or for which the keys couldn't be changed. */
export function UnfinishedBans() {
  const me = useCurrentUser().user?.pubkey;
  const communities = useSavedCommunityEntries().flatMap((entry) => communityFromEntry(entry) ?? []);
  const targetsIn = ({ idHex }: Community) => (me && getReadCutPending(me, idHex)?.targets.join()) ?? '';
  const owed = useSyncExternalStore(subscribe, () => communities.map(targetsIn).join('|')).split('|');
  return communities.map((community, at) => {
    const targets = owed[at];
    return targets && <UnfinishedBan key={`${community.idHex} ${targets}`} community={community} />;
  });
}

function subscribe(listener: () => void): Release {
  void readCutPendingReady();
  return subscribeReadCuts(listener);
}

function UnfinishedBan({ community }: { readonly community: Community }): null {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const queryClient = useQueryClient();
  const { canRefound, refound } = useRefound(community);
  const resume = useEffectEvent(async () => {
    if (!user) return;
    const outcome = await resumeBanRotation({ pool, community, user, keys: { refound } });
    if (outcome !== 'finished') return;
    await invalidateControlQuery(queryClient, community.idHex);
    toast({
      title: translate(MODERATION_TEXTS.rotationCompletedTitle),
      description: translate(MODERATION_TEXTS.rotationCompleted),
    });
  });
  useEffect(() => {
    if (!canRefound) return undefined;
    const controller = new AbortController();
    void (async () => {
      for (
        let pauseMs = FIRST_PAUSE_MS;
        !controller.signal.aborted;
        pauseMs = Math.min(2 * pauseMs, LONGEST_PAUSE_MS)
      ) {
        await resume().catch(() => {}); // The ban stays stored for the next attempt.
        await sleep(pauseMs, controller.signal);
      }
    })();
    return () => controller.abort();
  }, [canRefound]);
  return null;
}
