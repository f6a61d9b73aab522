import {
  AtSign,
  Ban,
  ClipboardList,
  Flag,
  FolderGit2,
  KeyRound,
  Layers,
  Link,
  MessageSquareReply,
  MessagesSquare,
  Newspaper,
  ScrollText,
  ShieldAlert,
  SlidersVertical,
  User,
  Users,
  type LucideIcon,
} from 'lucide-react';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';

export interface PaneHeading extends MessageDescriptor {
  readonly icon: LucideIcon;
}

/** What each pane is called, in the header and wherever something leads to it. */
export const PANE_HEADINGS: Readonly<Record<TavrinePane, PaneHeading>> = {
  profile: { icon: User, id: 'areas.profile', defaultMessage: 'Profile' },
  all: { icon: Newspaper, id: 'tavrinePage.pane.allMessages', defaultMessage: 'All messages' },
  pulse: { icon: Newspaper, id: 'ostrel.feed', defaultMessage: 'Feed' },
  topics: { icon: Layers, id: 'topics.title', defaultMessage: 'Topics' },
  dialogs: { icon: MessagesSquare, id: 'dialogs.title', defaultMessage: 'Dialogs' },
  mentions: { icon: AtSign, id: 'tavrinePage.pane.mentions', defaultMessage: 'Mentions' },
  threads: { icon: MessageSquareReply, id: 'tavrinePage.pane.threads', defaultMessage: 'Threads' },
  projects: { icon: FolderGit2, id: 'tavrinePage.pane.projects', defaultMessage: 'Projects' },
  settings: {
    icon: SlidersVertical,
    id: 'tavrinePage.pane.communitySettings',
    defaultMessage: 'Community settings',
  },
  suspicious: {
    icon: ShieldAlert,
    id: 'tavrinePage.pane.suspiciousActivity',
    defaultMessage: 'Suspicious activity',
  },
  applications: { icon: ClipboardList, id: 'moderationPanes.applications', defaultMessage: 'Applications' },
  members: { icon: Users, id: 'moderationPanes.members', defaultMessage: 'Members' },
  roles: { icon: KeyRound, id: 'moderationPanes.roles', defaultMessage: 'Roles' },
  invites: { icon: Link, id: 'moderationPanes.invites', defaultMessage: 'Invite links' },
  banned: { icon: Ban, id: 'moderationPanes.banned', defaultMessage: 'Banned' },
  reports: { icon: Flag, id: 'moderationPanes.reports', defaultMessage: 'Reports' },
  audit: { icon: ScrollText, id: 'moderationPanes.audit', defaultMessage: 'Audit log' },
};

/** The views of the feed: one place in the column, and tabs above each of them. */
export const FEED_PANES: ReadonlySet<string> = new Set(['all', 'pulse', 'mentions', 'threads']);
