// Sends a failed message again.
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId } from '#src/core/contracts/ids.ts';
import { translate } from '#src/i18n/translate.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { openStreamWrap } from '#src/community/protocol/codec/open-stream-wrap.ts';
import type { StreamKey } from '#src/community/protocol/types.ts';
import { channelDeliveries, failOutboxEntry, getOutboxEntry, putOutboxEntry } from '../outbox/channel-outbox.ts';
import { outboxEntryToRow, stripMsTag } from '../outbox/outbox-rows.ts';
import { type ChannelRow, findChannelRow } from './channel-rows.ts';
import type { ChannelSender } from './channel-sender.ts';
import { noteLateSend } from './late-sends.ts';
import { sendChannelMessage, sendSeal, signAndSend, type UnsentEntry } from './send-channel-message.ts';
import { WRITERS_ONLY } from './send-refusals.ts';
import { signingGroupOf } from './signing-group.ts';
import { toastUnsigned } from './toast-unsigned.ts';
import { withdrawMessage } from './withdraw-message.ts';
import { wrapOwnerOf } from './wrap-owner-keys.ts';

/** These tags depend on when a message is sent, and are created again. */
export const MADE_BY_SENDING: ReadonlySet<string | undefined> = new Set([
  'channel',
  'epoch',
  'expiration',
  'ms',
  'wepoch',
  'wcert',
]);

/** Rejects with the reason if the message may not be sent any more, and leaves it unchanged. */
export async function retryChannelMessage(sender: ChannelSender, rumorId: EventId): Promise<void> {
  const { channel, community, queryClient } = sender;
  const entry = getOutboxEntry(rumorId);
  const unsent = entry?.channelIdHex === channel.idHex ? outboxEntryToRow(entry) : undefined;
  const row = findChannelRow(queryClient, channel.idHex, rumorId) ?? unsent;
  if (!row || channelDeliveries.has(rumorId)) return;
  const isCurrent = row.epoch === undefined || row.epoch === channel.current.epoch;
  if (isCurrent && !entry?.isUndated) return resendInPlace(sender, row);

  // Messages under an old key aren't read, and an undated one needs a date, so this creates a new message.
  const { content, kind, tags } = row;
  const extraTags = tags.filter(([name]) => !MADE_BY_SENDING.has(name));
  // A second click must not send it twice.
  channelDeliveries.begin(rumorId);
  try {
    await sendChannelMessage(sender, { content, kind, extraTags, bypassRateLimit: true }, rumorId);
  } finally {
    channelDeliveries.end(rumorId);
  }
  // It is shown as failed and can be discarded.
  await withdrawMessage(community.idHex, channel.idHex, rumorId).catch(() => {});
}

/** Sends the same message in a new wrap. */
export async function resendInPlace(sender: ChannelSender, row: ChannelRow): Promise<void> {
  const { channel, community, localSecret, state, user } = sender;
  const known = getOutboxEntry(row.rumorId);
  const entry: UnsentEntry = {
    ...(known ?? {
      rumorId: row.rumorId,
      viewer: user.pubkey,
      communityIdHex: community.idHex,
      channelIdHex: channel.idHex,
      kind: row.kind,
      content: row.content,
      tags: stripMsTag(row.tags),
      ms: row.ms,
      createdAt: row.createdAt,
      epoch: String(channel.current.epoch),
    }),
    state: 'signing',
    // It will also be looked up on these relays.
    relays: community.relays,
    wrap: undefined,
    verifyAt: undefined,
    acked: undefined,
    verifyAttempts: 0,
  };
  putOutboxEntry({ ...entry, wrap: known?.wrap });
  noteLateSend(row.rumorId);
  try {
    const group = signingGroupOf(community.idHex, channel, state, entry);
    if (!group) throw new Error(translate(WRITERS_ONLY));
    const seal = sealOf(known?.wrap, row, group);
    if (seal) {
      await sendSeal(sender, entry, seal, group, await wrapOwnerOf(localSecret, group.pk, row.rumorId));
      return;
    }
    const { content, kind, ms, tags } = entry;
    await signAndSend(sender, entry, buildStreamRumor({ kind, content, tags, pubkey: user.pubkey, ms }), group);
  } catch (error) {
    toastUnsigned(error);
    failOutboxEntry(row.rumorId);
  }
}

/** Reuses an existing signature. */
function sealOf(wrap: NostrEvent | undefined, { seal }: ChannelRow, group: StreamKey): NostrEvent | undefined {
  if (wrap) return openStreamWrap(wrap, group).seal;
  // The seal of an unsigned message has no signature.
  return seal?.sig ? seal : undefined;
}
