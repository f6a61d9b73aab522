// Keys of the query cache.
import type { RelayUrl } from '#src/core/contracts/ids.ts';

/** All events of a group, oldest first: messages, and events that change them or refer to them. */
export const groupMessagesKey = (relay: RelayUrl, groupId: string) => ['nip29', 'messages', relay, groupId] as const;
/** The same for a channel of a workspace. */
export const velkMessagesKey = (relay: RelayUrl, channelId: string) => ['velk', 'messages', relay, channelId] as const;
/** How far the relay's history has been read. */
export const historyKey = (relay: RelayUrl, groupId: string) => ['nip29', 'history', relay, groupId] as const;
/** The status of messages that were written on this page. */
export const sendStatusKey = (relay: RelayUrl, groupId: string) => ['nip29', 'msg-status', relay, groupId] as const;
/** The `SendStatuses` of messages in the outbox. */
export const unsentKey = (relay: RelayUrl, groupId: string) => ['nip29', 'unsent', relay, groupId] as const;
/** Reactions and replies that were loaded for single messages, separately from the newest events. */
export const relatedKey = (relay: RelayUrl, groupId: string) => ['nip29', 'related', relay, groupId] as const;
/** Messages in the page's address. */
export const focusKey = (relay: RelayUrl, groupId: string, ids: readonly string[]) =>
  ['nip29', 'message-focus', relay, groupId, ids] as const;
/** The authors of an edited message's old versions. */
export const formerAuthorsKey = (relay: RelayUrl, groupId: string, ids: readonly string[]) =>
  ['nip29', 'former-authors', relay, groupId, ids] as const;
export const searchKey = (relay: RelayUrl, groupId: string, kinds: readonly number[], text: string) =>
  ['nip29', 'search', relay, groupId, kinds, text] as const;
export const pinsKey = (relay: RelayUrl, groupId: string) => ['nip29', 'pins', relay, groupId] as const;
/** Zaps of messages, which can be on any relay. */
export const zapsKey = (scope: string) => ['zaps', scope] as const;
/** The key with which a user's payment service signs receipts; null if there is none. */
export const zapServiceKey = (pubkey: string) => ['zap-service', pubkey] as const;
