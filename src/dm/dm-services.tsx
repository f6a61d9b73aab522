import { useEffect } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { dmWireInputs } from '#src/core/wire/room-inputs.ts';
import { setWireInputs } from '#src/core/wire/wire-inputs.ts';
import { UnreadTitle } from '#src/shell/ui/panes/page-title.ts';
import { useKnownPeers } from '#src/accounts/lists/follows/use-known-peers.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useDm17Context, useDmAccount } from './inbox/use-dm17-context.ts';
import { useDm17HistoryTopic } from './inbox/use-dm17-history.ts';
import { watchDmInbox } from './inbox/watch-inbox.ts';
import { useDmConversationIndexFeeder, useDmConversationIndexSync } from './index/use-dm-index.ts';
import { watchLegacyOutbox } from './legacy/legacy-outbox.ts';
import { watchLegacyMessages } from './legacy/watch-legacy-messages.ts';
import { setUnreadDms } from './read-marks/unread-dms.ts';
import { useUnreadConversations } from './read-marks/use-unread-conversations.ts';
import { watchAwaitedInboxes } from './send/await-inbox.ts';
import { watchDmOutbox } from './send/send-dm.ts';
import { useDmDelivery } from './send/use-dm-delivery.ts';
import { DecryptConsentGate } from './side/decrypt-consent-gate.tsx';
import { startSnapshots } from './snapshots/snapshots-ready.ts';
import { watchRemovals } from './store/watch-removals.ts';
import type { Dm17Context } from './types.ts';

const FEATURE = 'private messages';

/** The services for private messages while an account is signed in, whatever page is open. */
export function DmServices() {
  const eventStore = useEventStore();
  const account = useDmAccount();
  const self = account?.self;
  const context = useDm17Context();
  const delivery = useDmDelivery(context);
  const legacyDelivery = useDmDelivery(account);
  useEffect(() => context && watchDmInbox(context), [context]);
  useEffect(() => delivery && watchDmOutbox(delivery), [delivery]);
  useEffect(() => legacyDelivery && watchLegacyOutbox(legacyDelivery, eventStore), [legacyDelivery, eventStore]);
  const { mutedPubkeys, ready: areBlocksKnown } = useMuteList();
  useEffect(
    () => (areBlocksKnown && legacyDelivery ? watchAwaitedInboxes(legacyDelivery, mutedPubkeys) : undefined),
    [areBlocksKnown, legacyDelivery, mutedPubkeys],
  );
  useEffect(() => startSnapshots(), []);
  useEffect(() => watchRemovals(), []);
  useLiveMessages(account);
  useEffect(() => (self ? watchLegacyMessages(self, eventStore) : undefined), [self, eventStore]);
  useDm17HistoryTopic(context);
  useDmConversationIndexFeeder();
  useDmConversationIndexSync();
  const isOff = useSetting('dmsDisabled');
  return (
    <>
      <DecryptConsentGate />
      {!isOff && <UnreadMessages />}
    </>
  );
}

/** Passes the unread conversations to the tab's title and all badges. */
function UnreadMessages() {
  const unread = useUnreadConversations();
  useEffect(() => setUnreadDms(unread), [unread]);
  useEffect(() => () => setUnreadDms([]), []);
  return <UnreadTitle kind="private messages" count={unread.length} />;
}

/**
 * Old-style messages (NIP-04) are requested by author too, because anyone could otherwise fill the device with them.
 */
function useLiveMessages(account: Dm17Context | undefined): void {
  const peers = useKnownPeers().knownPeers.join();
  useEffect(() => {
    if (!account) return undefined;
    const { relays, self, signer } = account;
    // Wraps that can't be decrypted would only fill the store for unassigned events.
    const opensWraps = signer.nip44 !== undefined;
    setWireInputs(FEATURE, dmWireInputs(self, relays, peers.split(',').filter(Boolean), opensWraps));
    return () => setWireInputs(FEATURE, []);
  }, [account, peers]);
}
