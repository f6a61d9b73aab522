import type { ReactNode } from 'react';
import { MAIN_CHANNEL_ID } from '#src/core/config/build-config.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { NicknamesContext } from '#src/shell/ui/people/people-context.ts';
import { ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';
import { ChannelNameContext } from '#src/chat/render/content/links/channel-name-context.ts';
import { RouteLabelContext } from '#src/chat/render/content/links/route-label-context.ts';
import { StaffTierContext } from '#src/chat/timeline/message/row/staff-tier.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { staffTierOf } from '#src/community/protocol/roster/staff-tier-of.ts';
import { CommunityPageContext } from '#src/community/view/community-page.ts';
import { useTavrineUnread } from '#src/community/view/unread/use-tavrine-unread.ts';
import { PageActions } from '../dialogs/page-actions.tsx';
import { channelOfHashtag } from './choose-channel.ts';
import { CommunityUnreadContext } from '#src/community/view/state/unread-context.ts';
import type { CommunityPageState } from './use-community-page-state.ts';

const CHAT = { id: 'ostrel.chat', defaultMessage: 'Chat' };

export interface PageContextsProps {
  readonly page: CommunityPageState;
  readonly children: ReactNode;
}

/** Tells everything inside what this community knows: of its members, its channels and what is new in them. */
export function PageContexts({ children, page }: PageContextsProps) {
  const { formatMessage } = useAppIntl();
  const { nicknames, ...shared } = page;
  const { channels, control, openChannel, owner } = page;
  const tierOf = (pubkey: string) =>
    pubkey === owner ? 'owner' : control && staffTierOf(control.roster, pubkey as Pubkey);
  const resolveChannelByName = (tag: string) => {
    const channel = channelOfHashtag(channels, tag, formatMessage(CHAT));
    return channel && (() => openChannel(channel.idHex));
  };
  const routeLabels = new Map(
    channels.map(({ idHex, name }) => [
      buildRoutePath({ kind: 'tavrine', communityId: page.communityId, channelId: idHex }),
      idHex === MAIN_CHANNEL_ID ? formatMessage(CHAT) : `#${name}`,
    ]),
  );
  return (
    <CommunityPageContext value={shared}>
      <NicknamesContext value={nicknames}>
        <StaffTierContext value={tierOf}>
          <ChannelNameContext value={{ resolveChannelByName }}>
            <RouteLabelContext value={routeLabels}>
              <UnreadProvider page={page}>
                <PageActions>
                  <ProfileCardProvider>{children}</ProfileCardProvider>
                </PageActions>
              </UnreadProvider>
            </RouteLabelContext>
          </ChannelNameContext>
        </StaffTierContext>
      </NicknamesContext>
    </CommunityPageContext>
  );
}

function UnreadProvider({ children, page: { channels, community } }: PageContextsProps) {
  const unread = useTavrineUnread(community, channels);
  const { byChannel, markRead } = unread;
  const markAllRead = () => byChannel.forEach(({ latest }, channelId) => markRead(channelId, latest));
  return <CommunityUnreadContext value={{ ...unread, markAllRead }}>{children}</CommunityUnreadContext>;
}
