import { Suspense, useDeferredValue } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { TavrinePane } from '#src/shell/routes/panes.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { AwaitedPage } from '#src/shell/ui/parts/awaited-page.tsx';
import { lazyPart, type LazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { UnlessAway } from '#src/shell/ui/status/unless-away.tsx';
import { controlKeyForCommunity } from '#src/community/protocol/editions/control-write-keys.ts';
import { isCommunityManager } from '#src/community/protocol/roster/member-permissions.ts';
import { type CommunityPage, useCommunityPage } from '#src/community/view/community-page.ts';
import { PANE_HEADINGS } from '../panes/pane-headings.ts';
import { mayOpenInvites } from './may-open-invites.ts';

const MESSAGES = messageDescriptorMap({
  views: { id: 'moderationView.views', defaultMessage: 'Moderation views' },
  noPermission: { id: 'moderationView.noPermission', defaultMessage: "You don't have permission to see this." },
});

interface ModerationView {
  readonly pane: TavrinePane;
  readonly isOpenTo: (page: CommunityPage) => boolean;
  /** Takes no props: it uses `useCommunityPage`. */
  readonly Part: LazyPart<object>;
}

const toAll = (): boolean => true;

/** Former staff keep the key until someone is banned, so this also checks the roles. */
const readsReports = ({ community, control, me }: CommunityPage): boolean =>
  community !== undefined &&
  controlKeyForCommunity(community) !== undefined &&
  control !== undefined &&
  me !== undefined &&
  isCommunityManager(control.roster, me, control.ownerHex);

/** In tab order. Add new tabs here. */
const MODERATION_VIEWS: readonly ModerationView[] = [
  {
    pane: 'applications',
    isOpenTo: ({ can, community }) => can.createInvite && community?.controlRoot !== undefined,
    Part: lazyPart(
      'elsewhere',
      async () => (await import('#src/community/moderation/apply/applications-view.tsx')).ApplicationsView,
    ),
  },
  {
    pane: 'members',
    isOpenTo: ({ can }) => can.manageRoles || can.kick || can.ban || can.createInvite,
    Part: lazyPart(
      'elsewhere',
      async () => (await import('#src/community/moderation/members/members-view.tsx')).MembersView,
    ),
  },
  {
    pane: 'roles',
    isOpenTo: ({ can, isDissolved }) => can.manageRoles && !isDissolved,
    Part: lazyPart('elsewhere', async () => (await import('#src/community/moderation/roles/roles-pane.tsx')).RolesPane),
  },
  {
    pane: 'invites',
    isOpenTo: mayOpenInvites,
    Part: lazyPart(
      'elsewhere',
      async () => (await import('#src/community/moderation/invites/invites-view.tsx')).InvitesView,
    ),
  },
  {
    pane: 'banned',
    isOpenTo: ({ can }) => can.ban,
    Part: lazyPart(
      'elsewhere',
      async () => (await import('#src/community/moderation/members/banned-view.tsx')).BannedView,
    ),
  },
  {
    pane: 'reports',
    isOpenTo: readsReports,
    Part: lazyPart(
      'elsewhere',
      async () => (await import('#src/community/moderation/reports/reports-view.tsx')).ReportsView,
    ),
  },
  {
    pane: 'audit',
    isOpenTo: toAll,
    Part: lazyPart(
      'elsewhere',
      async () => (await import('#src/community/moderation/audit/audit-log-view.tsx')).AuditLogView,
    ),
  },
];

/** The pane that the "Moderation" link opens. */
export const firstModerationPane = (page: CommunityPage): TavrinePane | undefined =>
  MODERATION_VIEWS.find(({ isOpenTo }) => isOpenTo(page))?.pane;

/** The moderation panes. Some are open to all members. */
export function ModerationPane() {
  const { formatMessage } = useAppIntl();
  const page = useCommunityPage();
  const open = MODERATION_VIEWS.filter(({ isOpenTo }) => isOpenTo(page));
  // The tab changes immediately, while the old and new views, which can have thousands of members, are rendered in
  // separate frames.
  const shown = useDeferredValue(page.view);
  // Until the roles are known, no permissions apply and every link would seem revoked.
  const view = page.control && open.find(({ pane }) => pane === shown);
  const tabs = open.map(({ pane }) => {
    const { icon: Icon, ...label } = PANE_HEADINGS[pane];
    return { id: pane, icon: <Icon aria-hidden className="size-4" />, label: formatMessage(label) };
  });
  return (
    <>
      <nav aria-label={formatMessage(MESSAGES.views)} className="flex-none px-3 pt-1 swipes:px-2">
        <PillTabs tabs={tabs} value={page.view as TavrinePane} onChange={page.openPane} />
      </nav>
      <ScrollArea
        key={shown}
        ref={takeLostFocus}
        aria-label={formatMessage(MESSAGES.views)}
        className="flex min-h-0 flex-1 scroll-pb-20 flex-col px-4 pb-4 swipes:px-3"
      >
        {view ? (
          <div className="flex w-full max-w-5xl flex-1 flex-col pt-2">
            <Suspense fallback={<AwaitedPage />}>
              <view.Part />
            </Suspense>
          </div>
        ) : page.control ? (
          <p className="m-auto text-muted-foreground">{formatMessage(MESSAGES.noPermission)}</p>
        ) : (
          <UnlessAway relays={page.community?.relays}>
            <AwaitedPage />
          </UnlessAway>
        )}
      </ScrollArea>
    </>
  );
}
