import {
  Ban,
  ClipboardList,
  Flag,
  FolderGit2,
  KeyRound,
  Link,
  ScrollText,
  ShieldAlert,
  SlidersVertical,
  Users,
} from 'lucide-react';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import { PLACE_HEADINGS, type PaneHeading } from './place-headings.ts';

/** The names of the panes, in the header and in links. Most panes are for staff. */
export const PANE_HEADINGS: Readonly<Record<TavrinePane, PaneHeading>> = {
  ...PLACE_HEADINGS,
  pulse: PLACE_HEADINGS.all,
  mentions: PLACE_HEADINGS.all,
  threads: PLACE_HEADINGS.all,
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
  audit: { icon: ScrollText, id: 'moderationPanes.audit', defaultMessage: 'Changes' },
};
