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
import { PANE_NAMES } from './pane-names.ts';
import type { PaneHeading } from './place-headings.ts';

/** The names of the panes, in the header and in links. Most panes are for staff. */
export const PANE_HEADINGS: Readonly<Record<TavrinePane, PaneHeading>> = {
  ...PANE_NAMES,
  projects: { ...PANE_NAMES.projects, icon: FolderGit2 },
  settings: { ...PANE_NAMES.settings, icon: SlidersVertical },
  suspicious: { ...PANE_NAMES.suspicious, icon: ShieldAlert },
  applications: { ...PANE_NAMES.applications, icon: ClipboardList },
  members: { ...PANE_NAMES.members, icon: Users },
  roles: { ...PANE_NAMES.roles, icon: KeyRound },
  invites: { ...PANE_NAMES.invites, icon: Link },
  banned: { ...PANE_NAMES.banned, icon: Ban },
  reports: { ...PANE_NAMES.reports, icon: Flag },
  audit: { ...PANE_NAMES.audit, icon: ScrollText },
};
