// Checks whether a message may be sent, and explains if not. The caller keeps the text.
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { NotAllowedHereError } from '#src/core/contracts/errors.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { formatDateTime } from '#src/core/time-format.ts';
import { lazyModule } from '#src/core/waves.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { CHAT_MESSAGE_KIND, COMMENT_KIND, DELETION_KIND, POLL_KIND, REACTION_KIND } from '#src/core/nostr/kinds.ts';
import { CHANNEL_EDIT_KIND } from '#src/community/protocol/kinds.ts';
import { maySendInChannel } from '#src/community/protocol/roster/may-send-in-channel.ts';
import type { ChannelSendInput } from '#src/community/protocol/types.ts';
import { resolveWriterBinding, type WriterBinding } from '../keys/writer-binding.ts';
import { readDissolvedAt } from '../control/dissolution.ts';
import { sentKindOf } from './build-channel-rumor.ts';
import type { ChannelSender } from './channel-sender.ts';
import { ownHistory, ownTimeoutEnd, readOwnGuestbook } from './own-guestbook.ts';
import { consumeSendToken, SendRateLimitError } from './send-rate-limit.ts';

/** Loaded later, because plain texts don't need it. */
const loadDenials = lazyModule('page', () => import('./channel-denials.ts'));

const TEXTS = messageDescriptorMap({
  dissolved: {
    id: 'useChannel.dissolved',
    defaultMessage: 'This community has been dissolved; it accepts no new messages.',
  },
  timedOut: { id: 'useChannel.timedOut', defaultMessage: "You're timed out here until {until}." },
  cantSend: { id: 'useChannel.cantSend', defaultMessage: "You can't send messages in this channel." },
  tooLong: {
    id: 'useChannel.tooLong',
    defaultMessage: 'This message is too long to send. Shorten it, or send it in parts.',
  },
});

export const WRITERS_ONLY = {
  id: 'useChannel.writersOnly',
  defaultMessage: "Only this channel's writers can post here.",
};

/** These kinds are shown before they are signed, survive reloads, and can be sent again. */
export const OUTBOX_KINDS: ReadonlySet<number> = new Set([CHAT_MESSAGE_KIND, COMMENT_KIND, POLL_KIND]);
/** These kinds are also stored before they are signed, because the page already shows their effect. */
export const CHANGE_KINDS: ReadonlySet<number> = new Set([CHANNEL_EDIT_KIND, DELETION_KIND]);
const TIMEOUT_KINDS: ReadonlySet<number> = new Set([...OUTBOX_KINDS, REACTION_KIND, CHANNEL_EDIT_KIND]);
const PERMISSION_KINDS: ReadonlySet<number> = new Set([CHAT_MESSAGE_KIND, COMMENT_KIND]);
/** Larger rumors don't fit into a wrap after encryption and signing. */
const MAX_RUMOR_BYTES = 40_960;

/**
 * The key with which the message can be signed for the channel. Rejects with a message for the user if it may not be
 * sent.
 */
export async function requireSendable(sender: ChannelSender, input: ChannelSendInput): Promise<WriterBinding> {
  const { channel, community, state, user } = sender;
  const kind = sentKindOf(input);
  if ((await readDissolvedAt(community.idHex)) !== undefined) throw new NotAllowedHereError(translate(TEXTS.dissolved));
  const guestbook = await readOwnGuestbook(community, user.pubkey).catch(() => undefined);
  const timeoutEnd = guestbook && state && TIMEOUT_KINDS.has(kind) && ownTimeoutEnd(guestbook, community, state);
  if (timeoutEnd) throw new NotAllowedHereError(translate(TEXTS.timedOut, { until: formatDateTime(timeoutEnd) }));
  const waitMs = OUTBOX_KINDS.has(kind) && !input.bypassRateLimit ? consumeSendToken(community.idHex) : 0;
  if (waitMs > 0) throw new SendRateLimitError(waitMs);
  if (PERMISSION_KINDS.has(kind) && !maySendInChannel(state, channel.idHex, user.pubkey)) {
    throw new NotAllowedHereError(translate(TEXTS.cantSend));
  }
  // A dated message was written earlier, when the rest may have been allowed.
  const isPlain = kind === CHAT_MESSAGE_KIND && !input.extraTags?.some(([name]) => name === 'imeta');
  if (!isPlain && input.ms === undefined) (await loadDenials()).requireAllowed(sender, input);
  const binding = resolveWriterBinding(
    channel.current.group,
    kind,
    state,
    community.id,
    channel.idHex,
    user.pubkey,
    guestbook && state?.writers?.has(channel.idHex) ? ownHistory(guestbook, community, state) : undefined,
  );
  if (!binding) throw new NotAllowedHereError(translate(WRITERS_ONLY));
  return binding;
}

export function requireShortEnough({ content, created_at, id, kind, pubkey, tags }: Rumor): void {
  const text = JSON.stringify({ kind, content, tags, created_at, pubkey, id });
  // Fast path, because most messages are short.
  if (text.length * 3 <= MAX_RUMOR_BYTES) return;
  if (utf8ToBytes(text).length > MAX_RUMOR_BYTES) throw new Error(translate(TEXTS.tooLong));
}
