// Builds the input for all actions in a channel. Each is sent as an encrypted message to its members.
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { editedEmojiTags } from '#src/chat/composer/edited-emoji-tags.ts';
import { emojiTagsForText } from '#src/chat/composer/message-tags.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { calendarEventTags } from '#src/chat/timeline/fold/events/calendar-event-tags.ts';
import { buildPollTags } from '#src/chat/timeline/fold/events/build-poll-tags.ts';
import { reactionEmojiTags } from '#src/chat/timeline/fold/reactions/reaction-content.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import type {
  CalendarEntry,
  CalendarEventInput,
  LightningPayment,
  NewPoll,
  OnchainPayment,
  ReactionIntent,
  RsvpStatus,
  TimelineMessage,
  ZappedMessage,
} from '#src/chat/timeline/fold/types.ts';
import { isTombstoneRow } from '#src/chat/timeline/list/threads/tombstone.ts';
import { nowSeconds } from '#src/core/clock.ts';
import { parsePubkey } from '#src/core/contracts/ids.ts';
import type { CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import {
  CALENDAR_RSVP_KIND,
  COMMENT_KIND,
  DELETION_KIND,
  ONCHAIN_ZAP_KIND,
  POLL_KIND,
  POLL_RESPONSE_KIND,
  REACTION_KIND,
  ZAP_RECEIPT_KIND,
} from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelSendInput } from '#src/community/protocol/types.ts';

const NEEDS_PROOF = messageDescriptor({
  id: 'useTransport.privateZapNeedsProof',
  defaultMessage: 'A private zap needs its payment proof.',
});
const UNKNOWN_ROOT = messageDescriptor({
  id: 'threadPanel.rootUnavailable',
  defaultMessage: 'Original message not loaded. It may be older than the channel window.',
});

/** Tags for replies in other kinds of conversations. Community replies have their own tags. */
const FOREIGN_REPLY_TAGS: ReadonlySet<string | undefined> = new Set(['h', 'e', 'q']);

export interface ReactionTarget {
  readonly id: string;
  readonly kind: number;
  /** `undefined` if the message isn't loaded. */
  readonly pubkey?: string;
}

export const reactionTo = ({ id, kind, pubkey }: ReactionTarget, choice: ReactionIntent): ChannelSendInput => ({
  kind: REACTION_KIND,
  content: choice.content,
  target: id,
  targetKind: kind,
  targetPubkey: pubkey,
  extraTags: reactionEmojiTags(choice.content, choice.emojiUrl),
});

export const reactionWithdrawal = (reactionId: string): ChannelSendInput => ({
  kind: DELETION_KIND,
  content: '',
  target: reactionId,
  targetKind: REACTION_KIND,
});

const afterSecond = (secs: number): number => (secs + 1) * 1000;

/** `undefined` if nothing has changed. `emojis`: the custom emoji available to the user. */
export function editOf(
  { content, id, kind, tags }: TimelineMessage,
  text: string,
  emojis: readonly CustomEmoji[] = [],
): ChannelSendInput | undefined {
  const edited = text.trim();
  if (!edited || edited === content.trim()) return undefined;
  // The edit expires with the message.
  const expiration = expirationOf(tags) ?? null;
  const minMs = afterSecond(Number(tagValue(tags, 'edited')) || 0);
  const extraTags = editedEmojiTags(edited, tags, emojis);
  return { kind: CHANNEL_EDIT_KIND, content: edited, target: id, targetKind: kind, expiration, minMs, extraTags };
}

/** No third party can confirm the payment, so the receipt contains the proof. Throws without one. */
export function zapOf({ id, kind, pubkey }: ZappedMessage, payment: LightningPayment): ChannelSendInput {
  const { amountMsats, bolt11, comment, preimage } = payment;
  if (!preimage) throw new Error(translate(NEEDS_PROOF));
  return {
    kind: ZAP_RECEIPT_KIND,
    content: comment,
    target: id,
    extraTags: [
      ['p', pubkey],
      ['k', String(kind)],
      ['amount', String(amountMsats)],
      ['bolt11', bolt11],
      ['preimage', preimage],
    ],
  };
}

export function onchainZapOf(message: ZappedMessage, { amountSats, comment, txid }: OnchainPayment): ChannelSendInput {
  const { id, kind, pubkey, tags } = message;
  const isAddressable = kind >= 30_000 && kind < 40_000;
  return {
    kind: ONCHAIN_ZAP_KIND,
    content: comment,
    target: id,
    extraTags: [
      ['i', `bitcoin:tx:${txid}`],
      ['p', pubkey],
      ['amount', String(amountSats)],
      ...(isAddressable ? [['a', `${kind}:${pubkey}:${tagValue(tags, 'd') ?? ''}`]] : []),
      ['k', String(kind)],
      ['alt', `Bitcoin zap: ${amountSats.toLocaleString()} sats`],
    ],
  };
}

/** `expiresAt`: when the poll expires, because its votes must not expire earlier. */
export const voteIn = (pollId: string, optionIds: readonly string[], expiresAt?: number): ChannelSendInput => ({
  kind: POLL_RESPONSE_KIND,
  content: '',
  target: pollId,
  expiration: expiresAt ?? null,
  extraTags: optionIds.map((id) => ['response', id]),
});

export function pollOf(
  { durationDays, options, pollType, question }: NewPoll,
  emojis: readonly CustomEmoji[] = [],
): ChannelSendInput {
  const content = question.trim();
  const pollTags = buildPollTags(content, options, pollType, durationDays, nowSeconds());
  return { kind: POLL_KIND, content, extraTags: [...emojiTagsForText(content, emojis), ...pollTags] };
}

/** `previous`: the edition that this one replaces. */
export const calendarEventOf = (input: CalendarEventInput, previous?: CalendarEntry): ChannelSendInput => ({
  kind: input.kind,
  content: input.description ?? '',
  extraTags: calendarEventTags(input),
  minMs: previous && afterSecond(previous.event.created_at),
});

export const rsvpTo = ({ event }: CalendarEntry, status: RsvpStatus): ChannelSendInput => ({
  kind: CALENDAR_RSVP_KIND,
  content: '',
  target: event.id,
  expiration: expirationOf(event.tags) ?? null,
  extraTags: [
    ['status', status],
    ['k', String(event.kind)],
    ['p', event.pubkey],
  ],
});

/** `answers`: the replies in the thread. If its first message isn't available, they name its author. */
export function threadReplyTo(
  parent: TimelineMessage,
  content: string,
  tags: readonly string[][],
  answers: readonly TimelineMessage[] = [],
): ChannelSendInput {
  const { id, kind, tags: parentTags } = parent;
  const pubkey = isTombstoneRow(parent)
    ? answers.map((answer) => parsePubkey(tagValue(answer.tags, 'P'))).find(Boolean)
    : parent.pubkey;
  if (!pubkey) throw new Error(translate(UNKNOWN_ROOT));
  return {
    kind: COMMENT_KIND,
    content,
    replyTo: { id, kind, pubkey, tags: parentTags },
    extraTags: tags.filter(([name]) => !FOREIGN_REPLY_TAGS.has(name)),
  };
}
