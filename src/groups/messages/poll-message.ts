import { nowSeconds } from '#src/core/clock.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { POLL_KIND } from '#src/core/nostr/kinds.ts';
import type { CustomEmoji } from '#src/personal/emoji/custom-emojis.ts';
import { buildMessageTags } from '#src/chat/composer/message-tags.ts';
import { findQuotedReferences } from '#src/chat/composer/quoted-references.ts';
import { buildPollTags } from '#src/chat/timeline/fold/events/build-poll-tags.ts';
import type { NewPoll } from '#src/chat/timeline/fold/types.ts';
import type { GroupMessage } from './use-send-to-group.ts';

interface Asker {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  readonly me: string;
  readonly emojis: readonly CustomEmoji[];
}

/** The question is a text like any other message, with mentions and custom emoji. */
export function pollMessage({ durationDays, options, pollType, question }: NewPoll, asker: Asker): GroupMessage {
  const content = question.trim();
  const text = { sealed: false, quotes: findQuotedReferences(content), roles: [], pickedRoleIds: new Set<string>() };
  return {
    kind: POLL_KIND,
    content,
    tags: [
      ...buildMessageTags(content, { ...asker, ...text }),
      ...buildPollTags(content, options, pollType, durationDays, nowSeconds()),
      ['relay', asker.relayUrl],
    ],
  };
}
