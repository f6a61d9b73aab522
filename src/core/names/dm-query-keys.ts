// Keys of the query cache for private messages; no first page needs them.

/** The private conversations of an account. */
export const DM_LISTS_KEY = ['dm17', 'conversations'] as const;
export const dmListKey = (pubkey = '') => [...DM_LISTS_KEY, pubkey] as const;
/** What has been read of one of them. */
export const dmThreadKey = (pubkey = '', conversation = '') => ['dm17', 'thread', pubkey, conversation] as const;
/** A message that an address names. */
export const dmFocusKey = (pubkey = '', conversation = '', messageId = '') =>
  ['dm17', 'thread-focus', pubkey, conversation, messageId] as const;
/** How long new messages stay. */
export const dmTimerKey = (pubkey = '', conversation = '') => ['dm17', 'timer', pubkey, conversation] as const;
/** Whether relays may hold older messages than this device has. */
export const dmHistoryKey = (pubkey = '', relays: readonly string[] = []) =>
  ['dm17', 'history-incomplete', pubkey, relays.join(',')] as const;
/** Messages that others in a conversation answer. */
export const dmReplyParentsKey = (pubkey = '', conversation = '', ids: readonly string[] = []) =>
  ['dm17', 'reply-parents', pubkey, conversation, ids.join(',')] as const;
/** The messages that hold a text. */
export const dmSearchKey = (pubkey = '', text = '') => ['dm17', 'search', pubkey, text] as const;
/** Whether somebody follows an account. */
export const dmPeerFollowsKey = (pubkey = '', peer = '') => ['dm-call-peer-follows', pubkey, peer] as const;
/** Whether they have ever written to it. */
export const dmPeerWroteKey = (pubkey = '', peer = '') => ['dm-call-peer-wrote', pubkey, peer] as const;
/** In which communities an account meets these people; `communities` say which keys of them it holds. */
export const sharedCommunitiesKey = (communities: readonly string[], pubkeys: readonly string[]) =>
  ['dm-shared-communities', communities.toSorted().join(','), pubkeys.toSorted().join(',')] as const;
/** Old-style messages between an account and others, as this device has them. */
export const legacyMessagesKey = (pubkey = '', subject = '') => ['dm', 'messages', pubkey, subject] as const;
/** What relays have of them beside that. */
export const legacyPullKey = (pubkey = '', subject = '', relays: readonly string[] = []) =>
  ['dm', 'pull', pubkey, subject, relays.join(',')] as const;
/** What the newest of them say. */
export const legacyPreviewsKey = (pubkey = '', ids: readonly string[] = [], consent: string | null = null) =>
  ['dm', 'previews', pubkey, ids.join(','), consent] as const;
