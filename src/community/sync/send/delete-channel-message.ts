import type { QueryClient } from '@tanstack/react-query';
import { nowSeconds, sleep } from '#src/core/clock.ts';
import type { ChannelId, EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { isAccountLeft } from '#src/accounts/signers/left-accounts.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { isOnline } from '#src/shell/routes/online.ts';
import { authorityTag } from '#src/community/protocol/authority.ts';
import { DELETION_KIND } from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { canManageMessagesOf } from '#src/community/protocol/rules/channel-members.ts';
import type { ChannelSendInput, PlainRumor } from '#src/community/protocol/types.ts';
import { authorityCitationFor } from '../control/authority-citation.ts';
import {
  failOutboxEntry,
  getOutboxEntry,
  outboxDisplayState,
  putOutboxEntry,
  removeOutboxEntry,
  unsignedEditOf,
} from '../outbox/channel-outbox.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { loadChannelMessagesById } from '../store/channel-queries.ts';
import { buildChannelRumor } from './build-channel-rumor.ts';
import { type ChannelDelivery, sendOutboxEntry } from './channel-delivery.ts';
import { channelQueryKey, deletedMessagesKey } from './channel-rows.ts';
import type { ChannelSender } from './channel-sender.ts';
import { nextSendMs } from './next-send-ms.ts';
import { nextRetractionDeadline, relayOperations, retractWraps } from './retract-wraps.ts';
import { sendChannelMessage, unsignedEntryOf } from './send-channel-message.ts';
import { requireSendable } from './send-refusals.ts';
import { NOT_DELETED, toastUndone } from './toast-undone.ts';
import { toastUnsigned } from './toast-unsigned.ts';
import { hasWrapOwnKey } from './wrap-owner-keys.ts';

const NOT_PERMITTED = messageDescriptor({
  id: 'useChannelSendRetry.notPermitted',
  defaultMessage: 'Message unavailable or deletion not permitted',
});

/** How long to wait for relays before informing the members. Slow relays still process the deletion. */
const RETRACTION_WAIT_MS = 1_000;

/**
 * Deletes a message for everyone. Hides it immediately, and shows it again if that fails. `fromStore`: for messages
 * that aren't in an open channel.
 */
export async function deleteChannelMessage(sender: ChannelSender, rumorId: EventId, fromStore = false): Promise<void> {
  const { channel, community, localSecret, queryClient, state, user } = sender;
  const shown = queryClient.getQueryData<readonly PlainRumor[]>(channelQueryKey(channel.idHex)) ?? [];
  const isTarget = (row: PlainRumor) => row.rumorId === rumorId;
  // Calendar events are shown even if the messages around them aren't loaded.
  const isStored = fromStore || !shown.some(isTarget);
  const stored = isStored ? await loadChannelMessagesById(community.idHex, channel.idHex, [rumorId]) : [];
  const message = (isStored ? stored : shown).find(isTarget);
  const isOwn = message?.author === user.pubkey;
  const entry = getOutboxEntry(rumorId);
  const isUnsent = isOwn && entry !== undefined && outboxDisplayState(entry) !== undefined;
  const mayDelete = (author: Pubkey) =>
    isOwn || (state !== undefined && canManageMessagesOf(state, user.pubkey, author, channel.idHex));
  const isRefused = message ? !mayDelete(message.author) : fromStore;
  if (isRefused || (fromStore && isUnsent)) throw new Error(translate(NOT_PERMITTED));

  const authority = isOwn ? undefined : authorityCitationFor(community, state, user.pubkey);
  const deletion: ChannelSendInput = {
    content: '',
    kind: DELETION_KIND,
    target: rumorId,
    targetKind: message?.kind,
    ...(authority && { extraTags: [authorityTag(authority)] }),
    expiration: null,
  };
  const sendDeletion = (expiration: number | null) => sendChannelMessage(sender, { ...deletion, expiration });
  hide(queryClient, channel.idHex, rumorId, true);
  try {
    if (!isOwn) await sendDeletion(null);
    else if (localSecret) {
      const keptId = await keepDeletion(sender, deletion);
      try {
        await sendDeletion(await takeBack(sender, message, [...shown, ...stored]));
      } finally {
        removeOutboxEntry(keptId);
      }
    } else {
      // Informs the members first, because the user may refuse to sign. The message must still be on the relays then.
      await sendDeletion(expirationOf(message.tags) ?? null);
      await takeBack(sender, message, [...shown, ...stored]);
    }
  } catch (error) {
    hide(queryClient, channel.idHex, rumorId, false);
    throw error;
  }
}

/**
 * Puts the deletion into the outbox before relays are asked to delete the message. If the page closes meanwhile, the
 * next one sends it.
 */
async function keepDeletion(sender: ChannelSender, deletion: ChannelSendInput): Promise<EventId> {
  const { channel, state, user } = sender;
  const { tags: writerTags } = await requireSendable(sender, deletion);
  const ms = nextSendMs();
  const rumor = buildChannelRumor(deletion, { channel, state, sender: user.pubkey, ms, writerTags });
  putOutboxEntry({ ...unsignedEntryOf(sender, rumor, ms), ...(relayTimeSettled() && { isUndated: true }) });
  return rumor.id;
}

/** Reports errors in a toast instead of rejecting. */
export async function deleteOrToast(sender: ChannelSender, rumorId: EventId): Promise<void> {
  try {
    await deleteChannelMessage(sender, rumorId);
  } catch (error) {
    toastUnsigned(error, translate(NOT_DELETED));
  }
}

/**
 * Asks the account's signer again for a deletion, because the page was closed before it was signed. Until then, only
 * this device hides the message, which reappears if the deletion isn't signed now.
 */
export async function askForDeletion(delivery: ChannelDelivery, entry: ChannelOutboxEntry): Promise<void> {
  // Most signers can't be reached offline.
  if (!isOnline()) return;
  const { rumorId, viewer } = entry;
  putOutboxEntry(entry);
  try {
    const wrap = await delivery.renewWrap(entry);
    if (!wrap) failOutboxEntry(rumorId);
    else if (getOutboxEntry(rumorId)) sendOutboxEntry(delivery, { ...entry, wrap });
  } catch (error) {
    if (isAccountLeft(viewer)) return; // The next page for this account asks again.
    removeOutboxEntry(rumorId);
    toastUndone(error, entry);
  }
}

/**
 * Has relays delete an own message and its edits. Resolves to the time until which members have to know about the
 * deletion; `null` means forever.
 */
async function takeBack(
  { channel, community, delivery, localSecret, user }: ChannelSender,
  message: PlainRumor,
  rows: readonly PlainRumor[],
): Promise<number | null> {
  const { epoch, rumorId, tags } = message;
  const edits = rows.filter(
    (row) => row.kind === CHANNEL_EDIT_KIND && row.author === user.pubkey && tagValue(row.tags, 'e') === rumorId,
  );
  const unsigned = unsignedEditOf(rumorId) ?? rumorId;
  const ids = [...new Set([rumorId, unsigned, ...edits.map((edit) => edit.rumorId)])];
  // Otherwise, unconfirmed messages would be sent again.
  for (const id of ids) removeOutboxEntry(id);
  if (!(await hasWrapOwnKey(localSecret, rumorId))) return null;
  const ofEpoch = channel.streams.filter((stream) => stream.epoch === epoch).map(({ group }) => group);
  const groups = ofEpoch.length > 0 ? ofEpoch : [channel.current.group];
  const retracting = retractWraps(relayOperations(delivery.pool), community.relays, groups, ids, localSecret);
  const retraction = await Promise.race([retracting, sleep(RETRACTION_WAIT_MS)]);
  return retraction ? nextRetractionDeadline(retraction, expirationOf(tags), nowSeconds()) : null;
}

const hide = (queryClient: QueryClient, channelIdHex: ChannelId, rumorId: EventId, isHidden: boolean): void =>
  void queryClient.setQueryData<readonly EventId[]>(deletedMessagesKey(channelIdHex), (ids = []) => {
    const others = ids.filter((id) => id !== rumorId);
    return isHidden ? [...others, rumorId] : others;
  });
