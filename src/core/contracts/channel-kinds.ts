/** The kinds of channels, in the order in which dialogs offer them. Control editions store these names. */
export const CHANNEL_KINDS = ['chat', 'voice', 'forum'] as const;
export type ChannelKind = (typeof CHANNEL_KINDS)[number];

/** Unknown kinds are shown as a chat: later versions may add some. */
export const channelKindOf = (view: unknown): ChannelKind => CHANNEL_KINDS.find((kind) => kind === view) ?? 'chat';
