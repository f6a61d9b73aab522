import { Layers, MessagesSquare, TextAlignStart, User, type LucideIcon } from 'lucide-react';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';

export interface PaneHeading extends MessageDescriptor {
  readonly icon: LucideIcon;
}

/** What the panes are called that everybody finds beside the channels. */
export const PLACE_HEADINGS = {
  profile: { icon: User, id: 'areas.profile', defaultMessage: 'Profile' },
  all: { icon: TextAlignStart, id: 'tavrinePage.pane.allMessages', defaultMessage: 'All messages' },
  topics: { icon: Layers, id: 'topics.title', defaultMessage: 'Topics' },
  dialogs: { icon: MessagesSquare, id: 'dialogs.title', defaultMessage: 'Dialogs' },
} as const satisfies Record<string, PaneHeading>;

/** The views of the feed: one place in the column, and tabs above each of them. */
export const FEED_PANES: ReadonlySet<string> = new Set(['all', 'pulse', 'mentions', 'threads']);
