import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import { PLACE_HEADINGS, type PaneHeading } from './place-headings.ts';

export type PaneName = MessageDescriptor & Partial<PaneHeading>;

/** The titles of the panes. Those of staff get their icons later, in `PANE_HEADINGS`. */
export const PANE_NAMES = {
  ...PLACE_HEADINGS,
  pulse: PLACE_HEADINGS.all,
  mentions: PLACE_HEADINGS.all,
  threads: PLACE_HEADINGS.all,
  projects: { id: 'tavrinePage.pane.projects', defaultMessage: 'Projects' },
  settings: { id: 'tavrinePage.pane.communitySettings', defaultMessage: 'Community settings' },
  suspicious: { id: 'tavrinePage.pane.suspiciousActivity', defaultMessage: 'Suspicious activity' },
  applications: { id: 'moderationPanes.applications', defaultMessage: 'Applications' },
  members: { id: 'moderationPanes.members', defaultMessage: 'Members' },
  roles: { id: 'moderationPanes.roles', defaultMessage: 'Roles' },
  invites: { id: 'moderationPanes.invites', defaultMessage: 'Invite links' },
  banned: { id: 'moderationPanes.banned', defaultMessage: 'Banned' },
  reports: { id: 'moderationPanes.reports', defaultMessage: 'Reports' },
  audit: { id: 'moderationPanes.audit', defaultMessage: 'Changes' },
} as const satisfies Record<TavrinePane, PaneName>;
