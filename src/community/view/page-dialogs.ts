// What the page of a community can ask its member, from wherever it is asked for.
import { createContext, useContext } from 'react';
import type { ChannelId, Pubkey } from '#src/core/contracts/ids.ts';
import type { CalendarEntry, ChannelCalendar, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { AskedReport } from '#src/chat/timeline/panels/moderation/user-moderation-context.ts';
import type { CommunityChannel, Hex64 } from '#src/community/protocol/types.ts';

export interface MembersDialog {
  readonly targets: readonly Pubkey[];
  /** Were chosen too, but stand too high. */
  readonly ineligible?: readonly Pubkey[];
  /** Not when the person has thought better of it. */
  readonly onDone?: () => void;
}

export interface PersonDialog {
  readonly pubkey: Pubkey;
}

export interface ChannelDialog {
  readonly channel: CommunityChannel;
}

export interface CategoryDialog {
  /** With ranked roles: the category that is renamed. */
  readonly categoryId?: Hex64;
  /** Empty for a new one. */
  readonly name: string;
  readonly channelIds: readonly ChannelId[];
}

export interface NamedCategory {
  readonly categoryId: Hex64;
  readonly name: string;
}

/** Where permissions can be set apart from those of the community. */
export interface PermissionScope {
  readonly kind: 'channel' | 'category';
  readonly idHex: Hex64;
  readonly name: string;
}

export interface EventDialog {
  /** Of the channel that the event belongs to. */
  readonly calendar: ChannelCalendar;
  /** Nothing for a new one. */
  readonly editing?: CalendarEntry;
}

export interface TopicDialog {
  /** Nothing for a new one. */
  readonly topicId?: ChannelId | undefined;
  /** Above a new one. */
  readonly parentId?: ChannelId | undefined;
}

export interface MessagesDialog {
  readonly messages: readonly TimelineMessage[];
}

export interface MessageDialog {
  readonly message: TimelineMessage;
}

export interface DialogEditor extends MessagesDialog {
  /** Nothing for a new one, which begins with the messages. */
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
  /** `letsIn`: it was opened to let people into the channel. */
  | { readonly kind: 'permissions'; readonly scope: PermissionScope; readonly letsIn?: boolean }
  | ({ readonly kind: 'addChannelMembers' } & ChannelDialog)
  | ({ readonly kind: 'event' } & EventDialog)
  | ({ readonly kind: 'topic' } & TopicDialog)
  /** `add` leaves the messages under the topics that they have. */
  | ({ readonly kind: 'placeMessages'; readonly operation: 'set' | 'add' } & MessagesDialog)
  | ({ readonly kind: 'deleteMessages' } & MessagesDialog)
  | ({ readonly kind: 'messageTopics' | 'messageTags' } & MessageDialog)
  | ({ readonly kind: 'editDialog' } & DialogEditor)
  | { readonly kind: 'definitions' };

/** Opens it over the page. Outside a community nothing opens. */
export const PageDialogContext = createContext<(dialog: PageDialog) => void>(() => {});

export const useOpenPageDialog = (): ((dialog: PageDialog) => void) => useContext(PageDialogContext);
