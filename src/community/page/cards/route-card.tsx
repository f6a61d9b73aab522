import { useQuery } from '@tanstack/react-query';
import { Info, Lock, MessageSquare, Server, type LucideIcon } from 'lucide-react';
import type { KeyboardEvent, MouseEvent, ReactNode } from 'react';
import { useCommunityBlockedPredicate } from '#src/core/blocklist/use-blocked-predicates.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { EventId, RelayUrl } from '#src/core/contracts/ids.ts';
import { channelScope } from '#src/core/names/wire-scopes.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { useWireScopes } from '#src/shell/gestures/use-wire-scopes.ts';
import type { DmRoute, Nip29Route, TavrineRoute } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import type { RouteCardProps } from '#src/chat/render/cards/place-cards.ts';
import { ChatContent } from '#src/chat/render/content/chat-content.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { isEncryptedImageRef } from '#src/community/protocol/editions/community-metadata.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useControlState } from '#src/community/sync/control/use-control-state.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useCommunityList } from '#src/community/sync/list/use-community-list.ts';
import { queryChannelMessagesByIds } from '#src/community/sync/store/channel-queries.ts';
import { channelOf } from '#src/community/sync/store/community-store.ts';
import { type FoundRows, loadFound, NOTHING_FOUND } from '#src/community/sync/store/message-search.ts';
import { queryRumorsByIds } from '#src/community/sync/store/plane-rumors.ts';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';
import { openedRumorToEvent } from '#src/community/view/transport/display-events.ts';
import { useStandingMessages } from '#src/community/view/use-standing-messages.ts';
import { PlaceAvatar } from './place-avatar.tsx';

/** Messages that are shown for links within the app. */
const selfLinkRumorKey = (id = '', relay = '') => ['self-link-rumor', id, relay] as const;
const selfLinkCommunityRumorKey = (communityId: string, id = '') => ['self-link-t2-rumor', communityId, id] as const;

const MESSAGES = messageDescriptorMap({
  directMessage: { id: 'chatRouteEmbed.directMessage', defaultMessage: 'Direct message' },
  directMessages: { id: 'chatRouteEmbed.directMessages', defaultMessage: 'Direct messages' },
  encryptedCommunity: { id: 'chatRouteEmbed.encryptedCommunity', defaultMessage: 'Encrypted community' },
  communityMessage: { id: 'chatRouteEmbed.communityMessage', defaultMessage: 'Community message' },
  communityChannel: { id: 'chatRouteEmbed.communityChannel', defaultMessage: 'Community channel' },
  blocked: { id: 'communityBlocked.title', defaultMessage: 'This community is unavailable in OSTREL' },
  notMember: {
    id: 'chatRouteEmbed.notMember',
    defaultMessage:
      "You're not a member of this community, so it holds nothing you can read. Ask a member for an invite link.",
  },
  open: { id: 'chatRouteEmbed.open', defaultMessage: 'Open' },
  notCached: { id: 'chatRouteEmbed.notCached', defaultMessage: 'Open to load this message.' },
  groupMessageAt: { id: 'chatRouteEmbed.groupMessageAt', defaultMessage: 'Group message · {host}' },
  groupAt: { id: 'chatRouteEmbed.groupAt', defaultMessage: 'Group · {host}' },
  serverAt: { id: 'chatRouteEmbed.serverAt', defaultMessage: 'Server · {host}' },
});

/** Messages that the device lacks may arrive with the next sync. */
const STALE_MS = 300_000;
/** A message can be edited or deleted at any time. */
const MESSAGE_STALE_MS = 30_000;
/** A direct message that is stored as it was received, encrypted (NIP-04). */
const ENCRYPTED_MESSAGE_KIND = 4;

export interface LinkedPlaceProps extends RouteCardProps {
  /** For a link into a private conversation, the message that it names; `null` if this device lacks it. */
  readonly privateMessage?: Rumor | null | undefined;
  /** For a link to a relay group, the group's name if the device knows it. */
  readonly groupName?: string | undefined;
  /** The URL of the group's picture. */
  readonly groupIcon?: string | undefined;
}

/** Shows where a link within the app leads, with the message if the device has it. Doesn't ask any relays. */
export function RouteCard({ groupIcon, groupName, path, privateMessage, route, url }: LinkedPlaceProps) {
  const navigate = useNavigate();
  const open = (event: MouseEvent | KeyboardEvent) => {
    event.stopPropagation();
    // Links inside the card have their own targets.
    if (event.target instanceof Element && event.target.closest('a, button')) return;
    void navigate(path);
  };
  return (
    <div
      role="link"
      tabIndex={0}
      data-tip={url}
      className="my-1 grid max-w-md cursor-pointer gap-1.5 rounded-lg border border-line bg-card px-3 py-2.5 text-ui whitespace-normal hover:bg-wash"
      onClick={open}
      onKeyDown={(event) => event.key === 'Enter' && open(event)}
    >
      {route.kind === 'dm' && <DmRouteCard route={route} message={privateMessage} />}
      {route.kind === 'tavrine' && <CommunityRouteCard route={route} />}
      {route.kind === 'nip29' && <GroupRouteCard route={route} name={groupName} icon={groupIcon} />}
    </div>
  );
}

interface DmRouteCardProps {
  readonly route: DmRoute;
  readonly message: Rumor | null | undefined;
}

function DmRouteCard({ message, route: { messageId } }: DmRouteCardProps) {
  const { formatMessage } = useAppIntl();
  return (
    <>
      <RouteLabel icon={MessageSquare}>
        {formatMessage(messageId ? MESSAGES.directMessage : MESSAGES.directMessages)}
      </RouteLabel>
      {messageId && <RouteMessage rumor={message} />}
    </>
  );
}

function CommunityRouteCard({ route }: { readonly route: TavrineRoute }) {
  const { formatMessage } = useAppIntl();
  const isBlocked = useCommunityBlockedPredicate()(route.communityId);
  const joined = useCommunity(route.communityId);
  const { data: list } = useCommunityList();
  if (joined && !isBlocked) return <JoinedCommunity community={joined} route={route} />;
  return (
    <>
      <RouteLabel icon={Lock}>{formatMessage(MESSAGES.encryptedCommunity)}</RouteLabel>
      {isBlocked ? (
        <span>{formatMessage(MESSAGES.blocked)}</span>
      ) : list ? (
        <span className="flex items-start gap-1.5 text-muted-foreground">
          <Info aria-hidden className="mt-0.5 size-4 flex-none" />
          {formatMessage(MESSAGES.notMember)}
        </span>
      ) : (
        <span>{formatMessage(MESSAGES.open)}</span>
      )}
    </>
  );
}

function JoinedCommunity({ community, route }: { readonly community: Community; readonly route: TavrineRoute }) {
  const { formatMessage, locale } = useAppIntl();
  const { channelId, messageId, threadRoot } = route;
  const targetId = messageId ?? threadRoot;
  const metadata = useControlState(community, false).data?.metadata;
  const icon = useDecryptedImage(isEncryptedImageRef(metadata?.icon) ? metadata.icon : undefined);
  const channels = useCommunityChannels(community, false);
  const channel = channels.find(({ idHex }) => idHex === channelId);
  const standing = useStandingMessages(community, channels, false);
  const { data: found, refetch } = useQuery({
    queryKey: selfLinkCommunityRumorKey(community.idHex, targetId),
    enabled: targetId !== undefined,
    staleTime: MESSAGE_STALE_MS,
    networkMode: 'always',
    queryFn: ({ signal }) => loadStoredMessage(community, targetId as EventId, signal),
  });
  const writtenIn = found?.rows[0]?.channelIdHex ?? channelId;
  useWireScopes((scopes) => {
    if (targetId && writtenIn && scopes.has(channelScope(writtenIn))) void refetch();
  });
  // Filtered by the rules of its channel, so that deleted messages don't appear here.
  const [message] = found ? standing.among(found) : [];
  const label = messageId
    ? MESSAGES.communityMessage
    : channelId
      ? MESSAGES.communityChannel
      : MESSAGES.encryptedCommunity;
  return (
    <>
      <RouteLabel icon={Lock}>{formatMessage(label)}</RouteLabel>
      <RoutePlace
        communityId={community.idHex}
        name={metadata?.name ?? community.name}
        icon={icon}
        channel={channel && channelNameIn(channel, locale)}
      />
      {targetId && <RouteMessage rumor={found && (message ? openedRumorToEvent(message) : null)} />}
    </>
  );
}

/** Loads a message with its edits and deletions, from whichever channel contains it. */
async function loadStoredMessage(community: Community, id: EventId, signal: AbortSignal): Promise<FoundRows> {
  const [stored] = await queryRumorsByIds(community.idHex, [id], { signal });
  const channelId = stored && channelOf(stored);
  if (!channelId) return NOTHING_FOUND;
  const messages = await queryChannelMessagesByIds(community.idHex, channelId, [id], { signal });
  return loadFound(community, messages, { signal });
}

interface GroupRouteCardProps {
  readonly route: Nip29Route;
  readonly name: string | undefined;
  readonly icon: string | undefined;
}

function GroupRouteCard({ icon, name, route }: GroupRouteCardProps) {
  const { formatMessage } = useAppIntl();
  const { groupId, messageId, relayUrl, threadRoot } = route;
  const rumor = useSelfLinkRumor(messageId ?? threadRoot, relayUrl);
  const host = URL.canParse(relayUrl) ? new URL(relayUrl).host : relayUrl;
  const label = messageId ? MESSAGES.groupMessageAt : groupId ? MESSAGES.groupAt : MESSAGES.serverAt;
  return (
    <>
      <RouteLabel icon={Server}>{formatMessage(label, { host })}</RouteLabel>
      {groupId && <RoutePlace communityId={undefined} name={name ?? groupId} icon={icon} channel={undefined} />}
      {(messageId || rumor) && <RouteMessage rumor={rumor} />}
    </>
  );
}

function useSelfLinkRumor(id: string | undefined, relay?: RelayUrl): Rumor | null | undefined {
  const stored = useEventStore();
  const { data } = useQuery({
    queryKey: selfLinkRumorKey(id, relay),
    enabled: id !== undefined,
    staleTime: STALE_MS,
    networkMode: 'always',
    queryFn: async ({ signal }): Promise<Rumor | null> => {
      const [event] = await (await stored).query([{ ids: [id ?? ''], limit: 1 }], { signal, ...(relay && { relay }) });
      return event && event.kind !== ENCRYPTED_MESSAGE_KIND ? event : null;
    },
  });
  return data;
}

const RouteLabel = ({ icon: Icon, children }: { readonly icon: LucideIcon; readonly children: ReactNode }) => (
  <span className="caps flex min-w-0 items-center gap-1.5 text-muted-foreground">
    <Icon aria-hidden className="size-3.5 flex-none stroke-2" />
    <span className="truncate">{children}</span>
  </span>
);

interface RoutePlaceProps {
  readonly communityId: string | undefined;
  readonly name: string;
  readonly icon: string | null | undefined;
  readonly channel: string | undefined;
}

const RoutePlace = ({ communityId, name, icon, channel }: RoutePlaceProps) => (
  <span className="flex min-w-0 items-center gap-2">
    <PlaceAvatar name={name} communityId={communityId} src={icon} className="size-5 text-2xs" />
    <span className="truncate">
      <bdi className="font-semibold">{name}</bdi>
      {channel && <span className="text-muted-foreground"> · #{channel}</span>}
    </span>
  </span>
);

/** Shows an empty line while the device's store is read, and a hint if the message isn't there. */
function RouteMessage({ rumor }: { readonly rumor: Rumor | null | undefined }) {
  const { formatMessage } = useAppIntl();
  if (rumor === undefined) return <span className="h-5" />;
  if (!rumor) return <span className="text-muted-foreground">{formatMessage(MESSAGES.notCached)}</span>;
  return (
    <div className="min-w-0">
      <div className="text-sm">
        <bdi className="font-medium">
          <UserName pubkey={rumor.pubkey} />
        </bdi>
        <span className="text-muted-foreground">
          {' · '}
          <ShortAge since={rumor.created_at} />
        </span>
      </div>
      <ChatContent event={rumor} disableNoteEmbeds clampLines={3} />
    </div>
  );
}
