import { nowMs } from '#src/core/clock.ts';
import { translate } from '#src/i18n/translate.ts';
import { APP_STATE_KIND } from '#src/community/protocol/kinds.ts';
import { resolveWriterBinding } from '#src/community/sync/keys/writer-binding.ts';
import { buildChannelRumor } from '#src/community/sync/send/build-channel-rumor.ts';
import type { ChannelSender } from '#src/community/sync/send/channel-sender.ts';
import { sendChannelMessage } from '#src/community/sync/send/send-channel-message.ts';
import { requireShortEnough, WRITERS_ONLY } from '#src/community/sync/send/send-refusals.ts';

/**
 * Sends an app's message through the outbox, like everything written in the channel. Throws immediately with the reason
 * if it can't be sent, because apps don't wait for an answer; rejects if it isn't signed. It isn't dated before `minMs`.
 */
export function sendChannelAppRumor(
  sender: ChannelSender,
  content: string,
  extraTags: string[][],
  minMs = 0,
): Promise<unknown> {
  const { channel, community, state, user } = sender;
  const kind = APP_STATE_KIND;
  const { idHex, current } = channel;
  const binding = resolveWriterBinding(current.group, kind, state, community.id, idHex, user.pubkey);
  if (!binding) throw new Error(translate(WRITERS_ONLY));
  const input = { kind, content, extraTags, minMs };
  const context = { channel, state, sender: user.pubkey, ms: nowMs(), writerTags: binding.tags };
  requireShortEnough(buildChannelRumor(input, context));
  return sendChannelMessage(sender, input);
}
