import { useState, type ReactNode } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { NicknamesContext, PlaceStaffContext } from '#src/shell/ui/people/people-context.ts';
import { LaterPart } from '#src/shell/ui/parts/later-part.tsx';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';
import { ChannelNameContext } from '#src/chat/render/content/links/channel-name-context.ts';
import { RouteLabelContext } from '#src/chat/render/content/links/route-label-context.ts';
import { roleColorHex } from '#src/chat/timeline/fold/role-color.ts';
import { PersonMarkContext } from '#src/chat/timeline/message/row/person-mark.tsx';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { memberRoles } from '#src/community/protocol/roster/member-permissions.ts';
import { hasGitRepositories } from '#src/community/protocol/rules/git-entry.ts';
import { staffTierOf } from '#src/community/protocol/roster/staff-tier-of.ts';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';
import { CommunityPageContext } from '#src/community/view/community-page.ts';
import { CommunityMediaPolicyProvider } from '#src/community/view/state/community-media-policy.tsx';
import { StaffPill } from '#src/community/view/staff-pill.tsx';
import { type HappeningsByChannel, useTavrineUnread } from '#src/community/view/read-marks/use-tavrine-unread.ts';
import { PageActions } from '../dialogs/page-actions.tsx';
import { channelOfHashtag } from './choose-channel.ts';
import { CommunityUnreadContext } from '#src/community/view/read-marks/unread-context.ts';
import type { CommunityPageState } from './use-community-page-state.ts';

const DialogLabels = lazyPart(
  'page',
  async () => (await import('#src/community/features/dialogs/dialog-labels.tsx')).DialogLabels,
);
const GitHappenings = lazyPart(
  'elsewhere',
  async () => (await import('#src/community/features/git/reading/git-happenings.ts')).GitHappenings,
);
const NO_LABELS: ReadonlyMap<string, string> = new Map();

const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };

export interface PageContextsProps {
  readonly page: CommunityPageState;
  readonly children: ReactNode;
}

/** Provides the community's data to everything inside: members, channels and unread counts. */
export function PageContexts({ children, page }: PageContextsProps) {
  const { formatMessage, locale } = useAppIntl();
  const { nicknames, ...shared } = page;
  const { channels, control, openChannel, owner } = page;
  const tierOf = (pubkey: string) => control && staffTierOf(control.roster, pubkey as Pubkey);
  const staff = { owner, isStaff: (pubkey: string) => tierOf(pubkey) !== undefined };
  const markOf = (pubkey: string) => {
    const tier = pubkey === owner ? 'owner' : tierOf(pubkey);
    if (!tier) return undefined;
    const roles = control ? memberRoles(control.roster, pubkey as Pubkey) : [];
    const [role] = roles.toSorted((a, b) => a.position - b.position);
    return <StaffPill tier={tier} role={role?.name} color={role && roleColorHex(role.color)} />;
  };
  const named = channels.map((channel) => ({ idHex: channel.idHex, name: channelNameIn(channel, locale) }));
  const resolveChannelByName = (tag: string) => {
    const channel = channelOfHashtag([...channels, ...named], tag, formatMessage(CHAT));
    return channel && (() => openChannel(channel.idHex));
  };
  const routeLabels = new Map(
    named.map(({ idHex, name }) => [
      buildRoutePath({ kind: 'tavrine', communityId: page.communityId, channelId: idHex }),
      idHex === MAIN_CHANNEL_ID ? formatMessage(CHAT) : `#${name}`,
    ]),
  );
  const [dialogLabels, setDialogLabels] = useState(NO_LABELS);
  return (
    <CommunityPageContext value={shared}>
      <LaterPart>
        <DialogLabels onChange={setDialogLabels} />
      </LaterPart>
      <NicknamesContext value={nicknames}>
        <PlaceStaffContext value={staff}>
          <PersonMarkContext value={markOf}>
            <ChannelNameContext value={{ resolveChannelByName }}>
              <RouteLabelContext
                value={dialogLabels.size > 0 ? new Map([...routeLabels, ...dialogLabels]) : routeLabels}
              >
                <UnreadProvider page={page}>
                  <PageActions>
                    <CommunityMediaPolicyProvider community={page.community}>
                      <ProfileCardProvider>{children}</ProfileCardProvider>
                    </CommunityMediaPolicyProvider>
                  </PageActions>
                </UnreadProvider>
              </RouteLabelContext>
            </ChannelNameContext>
          </PersonMarkContext>
        </PlaceStaffContext>
      </NicknamesContext>
    </CommunityPageContext>
  );
}

function UnreadProvider({ children, page: { channels, community } }: PageContextsProps) {
  const [happenings, setHappenings] = useState<HappeningsByChannel>();
  const unread = useTavrineUnread(community, channels, happenings);
  const { byChannel, markRead } = unread;
  const markAllRead = () => byChannel.forEach(({ latest }, channelId) => markRead(channelId, latest));
  return (
    <CommunityUnreadContext value={{ ...unread, markAllRead }}>
      {channels.some(hasGitRepositories) && (
        <LaterPart>
          <GitHappenings onChange={setHappenings} />
        </LaterPart>
      )}
      {children}
    </CommunityUnreadContext>
  );
}
