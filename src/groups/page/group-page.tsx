import { useEffect, useState, type ReactNode } from 'react';
import { ServerScopeProvider } from '#src/accounts/lists/server-profile/server-scope.tsx';
import { wireKeyForNip29Relay } from '#src/core/names/wire-scopes.ts';
import { useVisit } from '#src/core/relay/strange-relays.ts';
import { markWireFocused } from '#src/core/wire/wire-focus.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath, type Nip29Route } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { WorkspaceMedia } from '#src/media/sources/workspace-media-service.tsx';
import { ChannelNameContext } from '#src/chat/render/content/links/channel-name-context.ts';
import { ProfileRelayHints } from '#src/chat/timeline/list/page/profile-relay-hints.tsx';
import { useLegacyFocusParams } from '#src/chat/timeline/list/page/use-legacy-focus-params.ts';
import { UserModerationContext } from '#src/chat/timeline/panels/moderation/user-moderation-context.ts';
import { RoomMain } from '#src/chat/timeline/room/room-main.tsx';
import { slugOf } from '#src/community/page/state/choose-channel.ts';
import { useRememberChannel } from '#src/community/page/state/use-last-channel.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import { useGroupReports } from '../data/use-group-reports.ts';
import { useRelayGroups } from '../data/use-relay-groups.ts';
import { ChannelSidebar } from '../server/channel-sidebar.tsx';
import { actionsFor } from './actions-for.ts';
import { GroupMemberSide } from './group-members.tsx';
import { GroupRoom } from './group-room.tsx';
import { useGroupChanges } from './use-group-changes.ts';
import { type GroupPageState, useGroupPage } from './use-group-page.ts';

const NOT_CHANGED = messageDescriptor({
  id: 'groupPage.member.notChanged',
  defaultMessage: "Couldn't change this member",
});

export interface GroupPageProps {
  readonly route: Nip29Route & { readonly groupId: string };
}

/**
 * The page of a relay group or workspace channel, with the list of its server's groups. All groups of a server share
 * one instance.
 */
export function GroupPage({ route }: GroupPageProps) {
  const { groupId, relayUrl } = route;
  const page = useGroupPage(relayUrl, groupId);
  const isStranger = useVisit(relayUrl) === 'stranger';
  useEffect(() => markWireFocused(wireKeyForNip29Relay(relayUrl)), [relayUrl]);
  useRememberChannel(relayUrl, groupId);
  useGroupChanges(relayUrl, groupId);
  useLegacyFocusParams({ kind: 'nip29', relayUrl, groupId });
  // The list is only uncovered for the current history entry, so opening anything covers it again.
  const visit = useLocation().key;
  const [listVisit, setListVisit] = useState<string>();
  const close = () => setListVisit(undefined);
  const reveal = () => setListVisit(visit);
  return (
    <ServerScopeProvider relayUrl={relayUrl}>
      {/* The people on the screen, such as recent contacts, could tell a strange server who visits it. */}
      <ProfileRelayHints relays={isStranger ? [] : [relayUrl]} />
      {/* The account's own service only starts when the page is complete. */}
      <WorkspaceMedia />
      <GroupContexts page={page}>
        <RoomMain
          scope={{ kind: 'nip29', relayUrl, groupId }}
          reveal={{
            open: listVisit === visit,
            onReveal: reveal,
            onClose: close,
            underlay: (
              <>
                <RailSlot />
                <ChannelSidebar relayUrl={relayUrl} onNavigate={close} />
              </>
            ),
          }}
        >
          <GroupRoom key={groupId} page={page} route={route} onBack={reveal} />
        </RoomMain>
        <GroupMemberSide page={page} />
      </GroupContexts>
    </ServerScopeProvider>
  );
}

interface GroupContextsProps {
  readonly page: GroupPageState;
  readonly children: ReactNode;
}

/** Provides the moderation actions for users in this group, and the links for channel names. */
function GroupContexts({ children, page }: GroupContextsProps) {
  const { groupId, isAdmin, leaders, me, relayUrl } = page;
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { data: groups = [] } = useRelayGroups(relayUrl);
  const { putUser, removeUser } = useGroupModeration(relayUrl, groupId);
  const reportTo = useGroupReports(relayUrl, groupId);
  const toastIfFailed = (change: Promise<unknown>) =>
    void change.catch((error: unknown) => toastFailure(formatMessage(NOT_CHANGED), error));
  const powers = {
    admin: isAdmin ? me : undefined,
    leaders,
    putUser: (pubkey, roles) => toastIfFailed(putUser({ pubkey, roles })),
    removeUser: (pubkey) => toastIfFailed(removeUser({ pubkey })),
  } satisfies Parameters<typeof actionsFor>[1];
  const resolveChannelByName = (name: string) => {
    const named = slugOf(name) ? groups.find((group) => slugOf(group.name) === slugOf(name)) : undefined;
    return named && (() => void navigate(buildRoutePath({ kind: 'nip29', relayUrl, groupId: named.id })));
  };
  return (
    <UserModerationContext value={{ actionsFor: (pubkey) => actionsFor(pubkey, powers), reportTo }}>
      <ChannelNameContext value={{ resolveChannelByName }}>
        <ProfileCardProvider>{children}</ProfileCardProvider>
      </ChannelNameContext>
    </UserModerationContext>
  );
}
