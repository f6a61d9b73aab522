import type { AppConfig } from '#src/core/config/app-config.ts';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import {
  buildDefinitionTags,
  DEFINITION_TAG,
  parseStoredDefinitions,
} from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import { expiresAtFor } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import { calendarOverSeconds } from '#src/chat/timeline/fold/events/calendar-events.ts';
import { parsePollTags } from '#src/chat/timeline/fold/events/polls.ts';
import { messageExpirationSeconds } from '#src/community/protocol/rules/message-lifetime.ts';
import { commentTagsFor } from '#src/chat/timeline/fold/message-references.ts';
import { buildStreamRumor } from '#src/community/protocol/codec/build-stream-rumor.ts';
import { channelBindingTags } from '#src/community/protocol/codec/channel-binding.ts';
import {
  CALENDAR_DATE_KIND,
  CALENDAR_TIME_KIND,
  CHAT_MESSAGE_KIND,
  COMMENT_KIND,
  DELETION_KIND,
  POLL_KIND,
  REACTION_KIND,
} from '#src/core/nostr/kinds.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import type { ChannelSendInput, ControlState, Epoch, StreamRumor } from '#src/community/protocol/types.ts';

export interface ChannelRumorContext {
  readonly channel: { readonly idHex: ChannelId; readonly current: { readonly epoch: Epoch } };
  /** Determines how long messages are kept. */
  readonly state?: Pick<ControlState, 'metadata'>;
  readonly sender: Pubkey;
  readonly ms: number;
  readonly settings?: Pick<AppConfig, 'definitions' | 'definitionsAutoAttach'>;
  /** Prove that the sender may write in a restricted channel. */
  readonly writerTags?: readonly string[][];
}

const TEXT_KINDS: ReadonlySet<number> = new Set([CHAT_MESSAGE_KIND, COMMENT_KIND, CHANNEL_EDIT_KIND]);

/** Replies are always comments. */
export const sentKindOf = ({ kind = CHAT_MESSAGE_KIND, replyTo }: ChannelSendInput): number =>
  replyTo ? COMMENT_KIND : kind;

/** The message in the form that every member receives. */
export function buildChannelRumor(input: ChannelSendInput, context: ChannelRumorContext): StreamRumor {
  const { channel, ms, sender, writerTags = [] } = context;
  const { content, extraTags = [], replyTo } = input;
  const expiration = expirationFor(input, context);
  const tags = [
    ...channelBindingTags(channel.idHex, channel.current.epoch),
    ...(replyTo ? commentTagsFor(replyTo) : []),
    ...targetTags(input),
    ...extraTags.filter(([name]) => name !== DEFINITION_TAG),
    ...definitionTags(input, context),
    ...(expiration === undefined ? [] : [['expiration', String(expiration)]]),
    ...writerTags,
  ];
  return buildStreamRumor({ kind: sentKindOf(input), content, tags, pubkey: sender, ms });
}

/** The message to which a reaction, edit or deletion refers. */
function targetTags({ kind, target, targetKind = CHAT_MESSAGE_KIND, targetPubkey }: ChannelSendInput): string[][] {
  const namesKind = kind === REACTION_KIND || kind === DELETION_KIND;
  return [
    ...(target ? [['e', target]] : []),
    ...(kind === REACTION_KIND && targetPubkey ? [['p', targetPubkey]] : []),
    ...(namesKind && target ? [['k', String(targetKind)]] : []),
  ];
}

function definitionTags(input: ChannelSendInput, { sender, settings }: ChannelRumorContext): string[][] {
  if (!settings?.definitionsAutoAttach || !TEXT_KINDS.has(sentKindOf(input))) return [];
  return buildDefinitionTags(input.content, parseStoredDefinitions(settings.definitions, sender));
}

function expirationFor(input: ChannelSendInput, { ms, state }: ChannelRumorContext): number | undefined {
  if (input.expiration !== undefined) return input.expiration ?? undefined;
  // The lifetime of an event or a poll begins when it is over. Otherwise it could disappear before that.
  const fromMs = Math.max(ms, overSecondsOf(input) * 1000);
  return expiresAtFor(sentKindOf(input), fromMs, messageExpirationSeconds(state?.metadata));
}

/** 0 for anything that doesn't end. */
function overSecondsOf({ kind, extraTags: tags = [] }: ChannelSendInput): number {
  if (kind === POLL_KIND) return parsePollTags({ tags }).endsAt ?? 0;
  if (kind !== CALENDAR_DATE_KIND && kind !== CALENDAR_TIME_KIND) return 0;
  return calendarOverSeconds({ kind, start: tagValue(tags, 'start') ?? '', end: tagValue(tags, 'end') });
}
