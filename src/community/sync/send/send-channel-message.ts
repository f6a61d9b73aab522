// Sends everything that a member writes in a channel, from the composer to the relays.
import { clockCorrectionMs, nowSeconds, steadyMs } from '#src/core/clock.ts';
import type { NostrEvent } from '#src/core/contracts/events.ts';
import type { EventId, Pubkey } from '#src/core/contracts/ids.ts';
import { elapsedText, syncLog } from '#src/core/debug/sync-log.ts';
import { relayTimeSettled } from '#src/core/relay/relay-clock.ts';
import { endsInSameTask } from '#src/core/same-task.ts';
import { recordOwnEventId } from '#src/core/store/own-events.ts';
import { isAccountLeft } from '#src/accounts/signers/left-accounts.ts';
import { isSignerSilent } from '#src/accounts/signers/signer-silence.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { sealStreamRumor } from '#src/community/protocol/codec/seal-stream-rumor.ts';
import { wrapStreamSeal } from '#src/community/protocol/codec/wrap-stream-seal.ts';
import { CHANNEL_EDIT_KIND, ENCRYPTED_SEAL_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelSendInput, OpenedRumorRow, StreamKey, StreamRumor } from '#src/community/protocol/types.ts';
import { failOutboxEntry, getOutboxEntry, putOutboxEntry, removeOutboxEntry } from '../outbox/channel-outbox.ts';
import { outboxEntryToRow, stripMsTag } from '../outbox/outbox-rows.ts';
import type { ChannelOutboxEntry } from '../outbox/types.ts';
import { ingestChannelMessages } from '../store/ingest-channel-messages.ts';
import { buildChannelRumor } from './build-channel-rumor.ts';
import { sendOutboxEntry } from './channel-delivery.ts';
import { replaceChannelRow } from './channel-rows.ts';
import type { ChannelSender } from './channel-sender.ts';
import { nextSendMs } from './next-send-ms.ts';
import { CHANGE_KINDS, OUTBOX_KINDS, requireSendable, requireShortEnough } from './send-refusals.ts';
import { toastUnsigned } from './toast-unsigned.ts';
import { wrapOwnerOf } from './wrap-owner-keys.ts';

export interface SentMessage {
  readonly rumorId: EventId;
  /** `undefined` if it couldn't be signed. In that case it is kept for another attempt. */
  readonly wrap?: NostrEvent;
}

export type UnsentEntry = Omit<ChannelOutboxEntry, 'updatedAt'>;

/**
 * Resolves once the message has been sent; the outbox tracks its delivery. Rejects with the reason if the message may
 * not be sent, and stores nothing. `replaced`: id of an unsent message that this one replaces.
 */
export async function sendChannelMessage(
  sender: ChannelSender,
  input: ChannelSendInput,
  replaced?: EventId,
): Promise<SentMessage> {
  const { channel, localSecret, queryClient, settings, state, user } = sender;
  // Determined first, because the duration of the checks varies and must not change the order of messages.
  const sentMs = input.ms ?? nextSendMs();
  const ms = Math.max(sentMs, input.minMs ?? 0);
  const correctionMs = clockCorrectionMs();
  // Usually relay time is already known, so this doesn't wait.
  const timeSettled = input.ms === undefined ? relayTimeSettled() : undefined;
  const { group, tags: writerTags } = await requireSendable(sender, input);
  const context = { channel, state, sender: user.pubkey, ms, settings, writerTags };
  const rumor = buildChannelRumor(input, context);
  requireShortEnough(rumor);

  const entry = unsignedEntryOf(sender, rumor, ms);
  const isKept = OUTBOX_KINDS.has(rumor.kind);
  let isShown = false;
  const show = () => {
    isShown = true;
    putOutboxEntry({ ...entry, ...(timeSettled && { isUndated: true }) });
    replaceChannelRow(queryClient, channel.idHex, rowOf(entry, group), replaced);
    if (replaced && replaced !== rumor.id) removeOutboxEntry(replaced);
    input.onKept?.();
  };
  if (timeSettled) {
    if (isKept) show();
    await timeSettled;
    // Discarded in the meantime.
    if (isKept && !getOutboxEntry(rumor.id)) return { rumorId: rumor.id };
    const dated = { ...input, ms: sentMs + clockCorrectionMs() - correctionMs, bypassRateLimit: true };
    try {
      return await sendChannelMessage(sender, dated, isKept ? rumor.id : replaced);
    } catch (error) {
      if (!isKept) throw error;
      // The rules may have changed meanwhile. It is already shown, so it stays as failed.
      toastUnsigned(error);
      failOutboxEntry(rumor.id);
      return { rumorId: rumor.id };
    }
  }
  if (!isKept) {
    // The editor has closed and deleted messages are hidden, however long the signer takes.
    if (CHANGE_KINDS.has(rumor.kind)) putOutboxEntry(entry);
    try {
      const wrap = await signAndSend(sender, entry, rumor, group);
      if (replaced) removeOutboxEntry(replaced);
      return { rumorId: rumor.id, wrap };
    } catch (error) {
      // If the account was left while the signer was asked, the next page for it continues.
      if (isAccountLeft(user.pubkey)) throw error;
      if (rumor.kind !== CHANNEL_EDIT_KIND || !isSignerSilent(error)) {
        removeOutboxEntry(rumor.id);
        throw error;
      }
      // The user may have left the channel, and with it the editor that would open again.
      toastUnsigned(error);
      failOutboxEntry(rumor.id);
      if (replaced) removeOutboxEntry(replaced);
      return { rumorId: rumor.id };
    }
  }

  const mayLeaveFirst = localSecret !== undefined && replaced === undefined;
  if (!mayLeaveFirst) show();
  try {
    const sending = signAndSend(sender, entry, rumor, group, () => isShown && !getOutboxEntry(rumor.id));
    // A key on this device signs immediately, so the message is sent before it is rendered. Proof of work takes longer.
    if (mayLeaveFirst && !(await endsInSameTask(sending))) show();
    return { rumorId: rumor.id, wrap: await sending };
  } catch (error) {
    if (!isShown) show();
    toastUnsigned(error);
    failOutboxEntry(rumor.id);
    return { rumorId: rumor.id };
  }
}

export const unsignedEntryOf = (
  { channel, community, user }: ChannelSender,
  rumor: StreamRumor,
  ms: number,
): UnsentEntry => ({
  rumorId: rumor.id,
  viewer: user.pubkey,
  communityIdHex: community.idHex,
  channelIdHex: channel.idHex,
  kind: rumor.kind,
  content: rumor.content,
  tags: stripMsTag(rumor.tags),
  ms,
  createdAt: rumor.created_at,
  epoch: String(channel.current.epoch),
  state: 'signing',
  relays: community.relays,
});

/** Resolves to `undefined` if the message was discarded while waiting for the signature. */
export async function signAndSend(
  sender: ChannelSender,
  entry: UnsentEntry,
  rumor: StreamRumor,
  group: StreamKey,
  isDiscarded = () => (OUTBOX_KINDS.has(rumor.kind) || CHANGE_KINDS.has(rumor.kind)) && !getOutboxEntry(rumor.id),
): Promise<NostrEvent | undefined> {
  const { method, signer } = sender.user;
  // Determined while waiting for the signature, so that the message can be sent right after that.
  const owner = wrapOwnerOf(sender.localSecret, group.pk, rumor.id);
  const name = rumor.id.slice(0, 8);
  const startMs = steadyMs();
  syncLog('send', `sealing rumor ${name} (kind ${rumor.kind}) — signer: ${method}`);
  try {
    const seal = await sealStreamRumor(rumor, ENCRYPTED_SEAL_KIND, group, signer);
    if (isDiscarded()) return undefined;
    const relayCount = `${entry.relays.length} relay(s)`;
    syncLog('send', `sealed ${name} in ${elapsedText(startMs)} — wrapping + broadcasting to ${relayCount}`);
    return await sendSeal(sender, entry, seal, group, await owner);
  } catch (error) {
    const reason = error instanceof Error ? error.message : String(error);
    syncLog('send', `sealing ${name} FAILED in ${elapsedText(startMs)}: ${reason}`);
    throw error;
  }
}

/** Sends the wrap before storing anything. */
export async function sendSeal(
  { delivery, queryClient }: ChannelSender,
  entry: UnsentEntry,
  seal: NostrEvent,
  group: StreamKey,
  owner: Pubkey,
): Promise<NostrEvent> {
  const { channelIdHex, communityIdHex, tags } = entry;
  const wrap = await wrapStreamSeal(seal, group, nowSeconds(), { owner, expiration: expirationOf(tags) });
  // The user considers it done from now on, even a vote. So it stays in the outbox until a relay has it.
  sendOutboxEntry(delivery, { ...entry, state: 'sending', wrap });

  const row: OpenedRumorRow = { ...rowOf(entry, group), seal, wrapId: wrap.id as EventId };
  replaceChannelRow(queryClient, channelIdHex, row);
  void ingestChannelMessages(communityIdHex, [row], { local: true });
  void recordOwnEventId(wrap.id);
  return wrap;
}

const rowOf = (entry: UnsentEntry, { pk }: { readonly pk: Pubkey }): OpenedRumorRow => ({
  ...outboxEntryToRow({ ...entry, updatedAt: 0 }),
  streamPk: pk,
});
