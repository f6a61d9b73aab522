// Identifies the conversation that a part of the screen belongs to, for features that work in any kind: emoji,
// mini-apps and their stage.
import { createContext, useContext } from 'react';
import type { ChannelId, CommunityId, RelayUrl } from '#src/core/contracts/ids.ts';

/** Code that needs the keys looks them up by this id. */
interface Named<Id> {
  readonly idHex: Id;
}

export type ChatScope =
  | { readonly kind: 'nip29'; readonly relayUrl: RelayUrl; readonly groupId: string }
  | { readonly kind: 'tavrine'; readonly community: Named<CommunityId>; readonly channel: Named<ChannelId> }
  | { readonly kind: 'dm'; readonly conversation: string };

/** Provided by `RoomMain`. */
export const ChatScopeContext = createContext<ChatScope | undefined>(undefined);

/** `undefined` outside a conversation. */
export const useChatScope = (): ChatScope | undefined => useContext(ChatScopeContext);

/** The channel of a message, for pages that list messages from several channels. */
export interface MessageHome {
  readonly scope: ChatScope;
  readonly open: () => void;
}

/** Provided by a community's page. */
export const MessageHomeContext = createContext<(channelId: string) => MessageHome | undefined>(() => undefined);

/** Identifies the conversation. Doesn't change when a channel gets new keys. */
export function chatScopeKey(scope: ChatScope): string {
  switch (scope.kind) {
    case 'nip29':
      return `nip29|${scope.relayUrl}|${scope.groupId}`;
    case 'tavrine':
      return `tavrine2|${scope.channel.idHex}`;
    case 'dm':
      return `dm|${scope.conversation}`;
  }
}

/** Whether both are the same conversation with the same keys. */
export function sameRoomScope(a: ChatScope | undefined, b: ChatScope | undefined): boolean {
  if (a === b) return true;
  if (!a || !b || chatScopeKey(a) !== chatScopeKey(b)) return false;
  return a.kind !== 'tavrine' || b.kind !== 'tavrine' || (a.community === b.community && a.channel === b.channel);
}
