import { CloudOff, Hash } from 'lucide-react';
import { useEffect } from 'react';
import { ServerScopeProvider } from '#src/accounts/lists/server-profile/server-scope.tsx';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { wireKeyForNip29Relay } from '#src/core/names/wire-scopes.ts';
import { useRelayInfo } from '#src/core/relay/use-relay-info.ts';
import { markBootSettled } from '#src/core/sync/boot-settled.ts';
import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { markWireFocused } from '#src/core/wire/wire-focus.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsVelkServer } from '#src/media/sources/use-is-velk-server.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { takeLostFocus } from '#src/shell/ui/focus/focus-return.ts';
import { usePageTitle } from '#src/shell/ui/panes/page-title.ts';
import { RailSlot } from '#src/shell/ui/panes/rail-slot.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { useRelayGroups } from '../data/use-relay-groups.ts';
import { isVelkChannelArchived, velkChannelType } from '../model/velk-channels.ts';
import type { RelayGroup } from '../types.ts';
import { ChannelSidebar } from './channel-sidebar.tsx';
import { GroupBannerImage } from './group-banner-image.tsx';
import { ServerActionsMenu } from './server-actions-menu.tsx';
import { ServerAvatar, useServerName } from './server-avatar.tsx';

const MESSAGES = messageDescriptorMap({
  velkWorkspace: { id: 'serverPage.velkWorkspace', defaultMessage: 'Velk workspace' },
  nip29Groups: { id: 'serverPage.nip29Groups', defaultMessage: 'NIP-29 groups' },
  channels: { id: 'serverPage.channels', defaultMessage: 'Channels' },
  membersOnly: { id: 'serverPage.membersOnly', defaultMessage: 'Members-only' },
  inviteOnly: { id: 'serverPage.inviteOnly', defaultMessage: 'Invite-only' },
  voice: { id: 'serverPage.voice', defaultMessage: 'Voice' },
  unreachable: {
    id: 'serverPage.unreachable',
    defaultMessage: 'Couldn’t reach this server. It may be offline or unreachable.',
  },
  noChannels: {
    id: 'serverPage.noChannels',
    defaultMessage:
      'No channels on this server yet. Create one from the sidebar, or wait a moment for the relay to respond.',
  },
});

const SKELETONS = 4;

export interface ServerPageProps {
  readonly relayUrl: RelayUrl;
}

/** The description of a server and its channels. On phones, it only shows the list of channels. */
export function ServerPage({ relayUrl }: ServerPageProps) {
  useEffect(() => markWireFocused(wireKeyForNip29Relay(relayUrl)), [relayUrl]);
  usePageTitle(useServerName(relayUrl));
  const { isLoading } = useRelayGroups(relayUrl);
  useEffect(() => {
    if (!isLoading) markBootSettled();
  }, [isLoading]);
  useUncoverPage(!isLoading);
  return (
    <ServerScopeProvider relayUrl={relayUrl}>
      <RailSlot />
      <ChannelSidebar relayUrl={relayUrl} />
      <main className="min-w-0 flex-1 overflow-y-auto bg-background swipes:hidden">
        <div className="mx-auto grid max-w-5xl gap-6 p-6">
          <ServerHeader relayUrl={relayUrl} />
          <Channels relayUrl={relayUrl} />
        </div>
      </main>
    </ServerScopeProvider>
  );
}

function ServerHeader({ relayUrl }: ServerPageProps) {
  const { formatMessage } = useAppIntl();
  const { data: info } = useRelayInfo(relayUrl);
  const { isVelk } = useIsVelkServer(relayUrl);
  const software = [info?.software?.split('/').at(-1), info?.version].filter(Boolean).join(' ');
  const hasGroups = info?.supported_nips?.includes(29);
  return (
    <header className="flex items-start gap-4">
      <ServerAvatar relayUrl={relayUrl} className="size-16" />
      <div className="min-w-0 flex-1">
        <h1 ref={takeLostFocus} tabIndex={-1} className="truncate text-xl font-semibold">
          {useServerName(relayUrl)}
        </h1>
        <p className="truncate font-mono text-xs text-muted-foreground">{relayUrl}</p>
        {info?.description && <p className="mt-2 max-w-2xl wrap-anywhere whitespace-pre-line">{info.description}</p>}
        <p className="mt-2 flex flex-wrap gap-1.5 empty:hidden">
          {info?.limitation?.auth_required && <Pill>NIP-42 AUTH</Pill>}
          {isVelk ? (
            <Pill>{formatMessage(MESSAGES.velkWorkspace)}</Pill>
          ) : (
            hasGroups && <Pill>{formatMessage(MESSAGES.nip29Groups)}</Pill>
          )}
          {info?.software && <Pill>{software}</Pill>}
        </p>
      </div>
      <ServerActionsMenu relayUrl={relayUrl} />
    </header>
  );
}

function Channels({ relayUrl }: ServerPageProps) {
  const { formatMessage } = useAppIntl();
  const { isVelk } = useIsVelkServer(relayUrl);
  const { data = [], isError, isLoading } = useRelayGroups(relayUrl);
  const groups = isVelk ? data.filter(({ isHidden }) => !isHidden) : data;
  return (
    <section aria-labelledby="server-channels">
      <h2 id="server-channels" className="caps mb-3">
        {formatMessage(MESSAGES.channels)}
      </h2>
      {isLoading || groups.length > 0 ? (
        <div className="grid grid-cols-[repeat(auto-fill,minmax(min(16rem,100%),1fr))] gap-3">
          {isLoading
            ? Array.from({ length: SKELETONS }, (_, index) => <Skeleton key={index} className="h-24 rounded-lg" />)
            : groups.map((group) => <GroupCard key={group.id} group={group} isVelk={isVelk} />)}
        </div>
      ) : (
        <EmptyState icon={isError ? <CloudOff /> : <Hash />}>
          {formatMessage(isError ? MESSAGES.unreachable : MESSAGES.noChannels)}
        </EmptyState>
      )}
    </section>
  );
}

interface GroupCardProps {
  readonly group: RelayGroup;
  readonly isVelk: boolean;
}

function GroupCard({ group, isVelk }: GroupCardProps) {
  const { formatMessage } = useAppIntl();
  const { about, banner, event, hasLivekit, id, isClosed, isPrivate, name, relay } = group;
  const view = hasLivekit ? 'voice' : velkChannelType(event);
  return (
    <Link
      to={buildRoutePath({ kind: 'nip29', relayUrl: relay, groupId: id })}
      className={cn(
        'flex flex-col overflow-hidden rounded-lg border border-line bg-card transition-colors hover:bg-wash',
        isVelkChannelArchived(event) && 'opacity-60',
      )}
    >
      <GroupBannerImage src={banner} className="h-20 w-full object-cover" />
      <span className="flex flex-1 flex-col gap-1.5 p-3">
        <span className="flex items-center gap-2 font-semibold">
          <ChannelGlyph isPrivate={isPrivate} view={view} className="flex-none text-muted-foreground" />
          <span className="truncate">{name}</span>
        </span>
        {about && <span className="line-clamp-2 text-sm wrap-anywhere text-muted-foreground">{about}</span>}
        <span className="flex flex-wrap gap-1.5 empty:hidden">
          {isPrivate && <Pill>{formatMessage(MESSAGES.membersOnly)}</Pill>}
          {isClosed && !isVelk && <Pill>{formatMessage(MESSAGES.inviteOnly)}</Pill>}
          {hasLivekit && <Pill>{formatMessage(MESSAGES.voice)}</Pill>}
        </span>
      </span>
    </Link>
  );
}
