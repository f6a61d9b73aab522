import { bytesToHex } from '@noble/hashes/utils.js';
import { useEffect, useEffectEvent, useRef } from 'react';
import { every } from '#src/core/clock.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { loadFoldedControlState } from '#src/community/sync/control/fold-control.ts';
import {
  channelRekeyNotes,
  channelRekeyNotesReady,
  onChannelRekeyNotes,
} from '#src/community/sync/rekey/channel-rekey-notes.ts';
import { communityNow } from '#src/community/sync/rekey/community-now.ts';
import { rootSettled } from '#src/community/sync/rekey/key-locks.ts';
import { isRefoundOwed } from '#src/community/sync/rekey/refound-community.ts';
import {
  latestRefoundJournal,
  refoundJournalReady,
  subscribeRefoundJournals,
} from '#src/community/sync/rekey/refound-journal.ts';
import { finishChannelRekeys } from '#src/community/sync/rekey/rekey-channel.ts';
import { useKeyAccess } from './use-key-access.ts';
import { useRefound } from './use-refound.ts';

const TEXTS = messageDescriptorMap({
  resumed: { id: 'useRekey.resumed.title', defaultMessage: 'Keys changed' },
  resumedHint: {
    id: 'useRekey.resumed.description',
    defaultMessage: 'An earlier change of keys was interrupted. It is finished now.',
  },
  resumeFailed: { id: 'useRekey.resumeFailed.title', defaultMessage: 'An earlier change of keys is still unfinished' },
});

/** Relays may have been unreachable or busy. Until the change is complete, old invite links still give access. */
const RETRY_MS = 300_000;

/** Completes key changes that a closed tab or an earlier visit left unfinished. */
export function useUnfinishedKeys(community: Community): void {
  useUnfinishedRoot(community);
  useUnfinishedChannelKeys(community);
}

function useUnfinishedRoot(community: Community): void {
  const access = useKeyAccess();
  const { canRefound, refound } = useRefound(community);
  const isWaiting = useRef(false);
  /** The root for which this was last attempted. */
  const tried = useRef('');
  const isReported = useRef(false);

  const finish = useEffectEvent(async () => {
    if (!access || !canRefound) return;
    const self = access.user.pubkey;
    // Usually another tab is still working on it.
    await rootSettled(community);
    await access.readList();
    await latestRefoundJournal(self, community.idHex);
    const now = communityNow(access, community.idHex);
    if (!now || tried.current === bytesToHex(now.root) || !isRefoundOwed(self, now)) return;
    tried.current = bytesToHex(now.root);
    try {
      const isDone = await refound({ keep: [], exclude: [], resumeOnly: true });
      if (isDone) toast({ title: translate(TEXTS.resumed), description: translate(TEXTS.resumedHint) });
    } catch (error) {
      if (!isReported.current) toastFailure(translate(TEXTS.resumeFailed), error);
      isReported.current = true;
    }
  });
  const check = useEffectEvent(async () => {
    await refoundJournalReady();
    if (isWaiting.current || !access || !isRefoundOwed(access.user.pubkey, community)) return;
    isWaiting.current = true;
    await finish().finally(() => void (isWaiting.current = false));
  });
  useEffect(() => {
    const start = () => void check().catch(() => {}); // The next change checks again.
    start();
    return subscribeRefoundJournals(start);
  }, [canRefound, community]);
  useEffect(
    () =>
      every(RETRY_MS, () => {
        tried.current = '';
        check().catch(() => {}); // Tries again after the next pause.
      }),
    [],
  );
}

function useUnfinishedChannelKeys(community: Community): void {
  const access = useKeyAccess();
  const isWaiting = useRef(false);
  const check = useEffectEvent(async () => {
    await channelRekeyNotesReady();
    const { idHex } = community;
    // More can be added while these are being completed.
    while (access && !isWaiting.current && channelRekeyNotes(access.user.pubkey, idHex).length > 0) {
      isWaiting.current = true;
      const finishing = finishChannelRekeys(access, community, await loadFoldedControlState(idHex));
      await finishing.finally(() => void (isWaiting.current = false));
    }
  });
  const isSignedIn = access !== undefined;
  useEffect(() => {
    const start = () => void check().catch(() => {}); // The next visit tries again.
    start();
    return onChannelRekeyNotes(start);
  }, [isSignedIn, community.idHex]);
}
