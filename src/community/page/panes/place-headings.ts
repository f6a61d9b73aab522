import { Layers, MessagesSquare, TextAlignStart, User, type LucideIcon } from 'lucide-react';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';

export interface PaneHeading extends MessageDescriptor {
  readonly icon: LucideIcon;
}

/** The panes that are linked above the channels. */
export const PLACE_HEADINGS = {
  profile: { icon: User, id: 'areas.profile', defaultMessage: 'Profile' },
  all: { icon: TextAlignStart, id: 'ostrel.feed', defaultMessage: 'Feed' },
  topics: { icon: Layers, id: 'topics.title', defaultMessage: 'Topics' },
  dialogs: { icon: MessagesSquare, id: 'dialogs.title', defaultMessage: 'Dialogs' },
} as const satisfies Record<string, PaneHeading>;

/** The views of the feed. They share one link above the channels and have tabs. */
export const FEED_PANES: ReadonlySet<string> = new Set(['all', 'pulse', 'mentions', 'threads']);
