import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { MiniApp } from '#src/chat/timeline/room/apps-context.ts';
import { type ChatScope, chatScopeKey } from '#src/chat/timeline/room/chat-scope.ts';
import { participantsOf } from '#src/dm/conversation-key.ts';
import type { DmConversationKey } from '#src/dm/types.ts';

/** The only session of a conversation for this type of app. All participants compute the same id. */
export function sharedSessionId(scope: ChatScope, { type }: Pick<MiniApp, 'type'>, self: Pubkey | undefined): string {
  // The key of a private conversation doesn't contain the account itself, so it differs between the participants.
  const place =
    scope.kind === 'dm' && self
      ? ({ kind: 'dm', conversation: participantsOf(scope.conversation as DmConversationKey, self) } as const)
      : scope;
  return `${chatScopeKey(place)}|${type}`;
}
