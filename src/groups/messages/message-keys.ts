// Keys of the query cache.
import type { RelayUrl } from '#src/core/contracts/ids.ts';

/** Everything that happens in a group, oldest first: messages, and what changes or answers them. */
export const groupMessagesKey = (relay: RelayUrl, groupId: string) => ['nip29', 'messages', relay, groupId] as const;
/** The same of a channel of a workspace. */
export const velkMessagesKey = (relay: RelayUrl, channelId: string) => ['velk', 'messages', relay, channelId] as const;
/** How far the relay has been read. */
export const historyKey = (relay: RelayUrl, groupId: string) => ['nip29', 'history', relay, groupId] as const;
/** What became of messages that were written on this page. */
export const sendStatusKey = (relay: RelayUrl, groupId: string) => ['nip29', 'msg-status', relay, groupId] as const;
/** The `SendStatuses` of messages in the outbox. */
export const unsentKey = (relay: RelayUrl, groupId: string) => ['nip29', 'unsent', relay, groupId] as const;
/** Reactions to messages and answers to them that stand apart from the newest ones. */
export const relatedKey = (relay: RelayUrl, groupId: string) => ['nip29', 'related', relay, groupId] as const;
/** Messages that an address names. */
export const focusKey = (relay: RelayUrl, groupId: string, ids: readonly string[]) =>
  ['nip29', 'message-focus', relay, groupId, ids] as const;
/** Who wrote the old versions of an edited message. */
export const formerAuthorsKey = (relay: RelayUrl, groupId: string, ids: readonly string[]) =>
  ['nip29', 'former-authors', relay, groupId, ids] as const;
export const searchKey = (relay: RelayUrl, groupId: string, kinds: readonly number[], text: string) =>
  ['nip29', 'search', relay, groupId, kinds, text] as const;
export const pinsKey = (relay: RelayUrl, groupId: string) => ['nip29', 'pins', relay, groupId] as const;
/** Zaps of messages, which relays of all kinds have. */
export const zapsKey = (scope: string) => ['zaps', scope] as const;
/** By which key the service signs that somebody is paid through; null when there is none. */
export const zapServiceKey = (pubkey: string) => ['zap-service', pubkey] as const;
