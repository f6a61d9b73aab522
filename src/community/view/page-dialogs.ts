// The dialogs that can be opened from anywhere on a community's page.
import { createContext, useContext } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { CalendarEntry, ChannelCalendar, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { AskedReport } from '#src/chat/timeline/panels/moderation/user-moderation-context.ts';
import type { CommunityChannel, Hex64 } from '#src/community/protocol/types.ts';

export interface MembersDialog {
  readonly targets: readonly Pubkey[];
  /** Selected members that the actor may not act on. */
  readonly ineligible?: readonly Pubkey[];
  /** Not called if the user cancels. */
  readonly onDone?: () => void;
}

export interface PersonDialog {
  readonly pubkey: Pubkey;
}

export interface ChannelDialog {
  readonly channel: CommunityChannel;
}

export interface CategoryDialog {
  /** The category to rename. Only with ranked roles. */
  readonly categoryId?: Hex64;
  /** Empty for a new category. */
  readonly name: string;
  readonly channelIds: readonly ChannelId[];
}

export interface NamedCategory {
  readonly categoryId: Hex64;
  readonly name: string;
}

/** A channel or category with its own permissions. */
export interface PermissionScope {
  readonly kind: 'channel' | 'category';
  readonly idHex: Hex64;
  readonly name: string;
}

export interface EventDialog {
  /** The calendar of the event's channel. */
  readonly calendar: ChannelCalendar;
  /** Omitted for a new event. */
  readonly editing?: CalendarEntry;
}

export interface TopicDialog {
  /** Omitted for a new topic. */
  readonly topicId?: ChannelId | undefined;
  /** The parent of a new topic. */
  readonly parentId?: ChannelId | undefined;
}

export interface MessagesDialog {
  readonly messages: readonly TimelineMessage[];
}

export interface MessageDialog {
  readonly message: TimelineMessage;
}

export interface DialogEditor extends MessagesDialog {
  /** Omitted for a new dialog, which starts with the messages. */
  readonly dialogId?: string;
}

export type PageDialog =
  | ({ readonly kind: 'ban' | 'kick' } & MembersDialog)
  | ({ readonly kind: 'nickname' | 'timeout' } & PersonDialog)
  | ({ readonly kind: 'report' } & AskedReport)
  | { readonly kind: 'rotateKeys' | 'invite' | 'members' | 'boost' | 'shareToDiscover' }
  | { readonly kind: 'newChannel'; readonly category?: Hex64 }
  | ({ readonly kind: 'renameChannel' | 'deleteChannel' } & ChannelDialog)
  | ({ readonly kind: 'nameCategory' } & CategoryDialog)
  | ({ readonly kind: 'deleteCategory' } & NamedCategory)
  /** `letsIn`: whether it was opened to give members access to the channel. */
  | { readonly kind: 'permissions'; readonly scope: PermissionScope; readonly letsIn?: boolean }
  | ({ readonly kind: 'addChannelMembers' } & ChannelDialog)
  | ({ readonly kind: 'event' } & EventDialog)
  | ({ readonly kind: 'topic' } & TopicDialog)
  /** `add` keeps the messages' current topics. */
  | ({ readonly kind: 'placeMessages'; readonly operation: 'set' | 'add' } & MessagesDialog)
  | ({ readonly kind: 'deleteMessages' } & MessagesDialog)
  | ({ readonly kind: 'messageTopics' | 'messageTags' } & MessageDialog)
  | ({ readonly kind: 'editDialog' } & DialogEditor)
  | { readonly kind: 'definitions' };

/** Opens a dialog over the page. Does nothing outside a community. */
export const PageDialogContext = createContext<(dialog: PageDialog) => void>(() => {});

export const useOpenPageDialog = (): ((dialog: PageDialog) => void) => useContext(PageDialogContext);
