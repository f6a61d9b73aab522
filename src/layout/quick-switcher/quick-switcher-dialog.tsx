import { MessageCircle, Server, Settings } from 'lucide-react';
import { type ReactNode, type RefObject, useContext, useEffect, useRef, useState } from 'react';
import { usePinnedDms } from '#src/accounts/lists/follows/use-chosen-conversations.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { CONFIGURED_COMMUNITY_ID, HAS_GROUP_PAGES } from '#src/core/config/build-config.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { formatShortAge } from '#src/core/time-format.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import {
  CommandDialog,
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
} from '#src/shell/ui/menus/command.tsx';
import { DeferredRow } from '#src/shell/ui/parts/deferred-row.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { ChannelGlyph, type ChannelGlyphProps } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { ReplyPreviewText } from '#src/chat/timeline/message/reply-line.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import type { Community, CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { NOTHING_FOUND } from '#src/community/sync/store/message-search.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { useMessageTexts } from '#src/community/view/use-message-texts.ts';
import { useStandingMessages } from '#src/community/view/use-standing-messages.ts';
import { splitPeerKey } from '#src/dm/conversation-key.ts';
import { useClosedDms } from '#src/dm/side/use-closed-dms.ts';
import type { DmConversationKey } from '#src/dm/types.ts';
import { useConversationLists } from '#src/dm/ui/list/use-conversation-lists.ts';
import { ConversationAvatar } from '#src/dm/ui/people/conversation-avatar.tsx';
import { useDmConversationName } from '#src/dm/ui/people/use-conversation-name.ts';
import { useNamesAhead } from '#src/dm/ui/people/use-names-ahead.ts';
import type { JoinedServer } from '#src/groups/following/joined-servers.ts';
import { useJoinedServers } from '#src/groups/following/use-joined-servers.ts';
import { planSections } from '#src/groups/server/plan-sections.ts';
import {
  channelHit,
  type FoundMessages,
  MAX_HITS,
  type MessageHit,
  searchAllMessages,
  type SearchedPlaces,
} from './search-all-messages.ts';

const MESSAGES = messageDescriptorMap({
  placeholder: { id: 'quickSwitcher.placeholder', defaultMessage: 'Where would you like to go?' },
  noResults: { id: 'quickSwitcher.noResults', defaultMessage: 'No results found.' },
  loadingDms: { id: 'quickSwitcher.loadingDms', defaultMessage: 'Loading direct messages…' },
  searching: { id: 'quickSwitcher.searchingMessages', defaultMessage: 'Searching messages…' },
  directMessages: { id: 'quickSwitcher.goTo.directMessages', defaultMessage: 'Direct messages' },
  directMessage: { id: 'quickSwitcher.directMessage', defaultMessage: 'Direct message' },
  dmMessageSource: { id: 'quickSwitcher.dmMessageSource', defaultMessage: 'Direct message · {conversation}' },
  peopleCount: {
    id: 'quickSwitcher.peopleCount',
    defaultMessage: '{count, plural, one {# person} other {# people}}',
  },
});
const HEADINGS = messageDescriptorMap({
  directMessages: { id: 'quickSwitcher.heading.directMessages', defaultMessage: 'Direct messages' },
  channels: { id: 'quickSwitcher.heading.channels', defaultMessage: 'Channels' },
  dmMessages: { id: 'quickSwitcher.heading.dmMessages', defaultMessage: 'DM messages' },
  messages: { id: 'quickSwitcher.heading.messages', defaultMessage: 'Messages' },
  goTo: { id: 'quickSwitcher.heading.goTo', defaultMessage: 'Go to' },
});
const SCOPES = messageDescriptorMap({
  all: { id: 'quickSwitcher.scope.all', defaultMessage: 'All' },
  messages: { id: 'quickSwitcher.scope.messages', defaultMessage: 'Messages' },
  dms: { id: 'quickSwitcher.scope.dms', defaultMessage: 'DMs' },
  channels: { id: 'quickSwitcher.scope.channels', defaultMessage: 'Channels' },
  servers: { id: 'quickSwitcher.scope.servers', defaultMessage: 'Servers' },
});
type Tab = keyof typeof SCOPES;
const SCOPES_OFFERED = { all: true, messages: true, channels: true, servers: HAS_GROUP_PAGES };

const SEARCH_DELAY_MS = 150;
const ROWS_AT_ONCE = 12;
const ROW_PX = 52;
const AVATAR_PX = 28;
const NOBODY: ReadonlySet<string> = new Set();
const NO_CHANNELS: readonly CommunityChannel[] = [];

export interface QuickSwitcherDialogProps {
  readonly text: string;
  readonly onText: (text: string) => void;
  readonly onClose: () => void;
}

/** Finds channels, people, messages and settings by a few letters. */
export function QuickSwitcherDialog({ onClose, onText, text }: QuickSwitcherDialogProps) {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const settings = useContext(SettingsOverlayContext);
  const self = useCurrentUser().user?.pubkey;
  const hasMessages = !useSetting('dmsDisabled');
  const community = useCommunity(CONFIGURED_COMMUNITY_ID);
  const channels = useCommunityChannels(community);
  const channelName = useChannelNames();
  const { rooms, spaces } = listPlaces(community, channels, channelName, useJoinedServers());
  const { isLoading, known } = useConversationLists(undefined);
  const { reopen } = useClosedDms();
  const { isPinned } = usePinnedDms();
  const [tab, setTab] = useState<Tab>('all');
  const list = useRef<HTMLDivElement>(null);

  // The sort is stable, so the newest stay first below the pinned ones.
  const conversations = hasMessages ? known.toSorted((a, b) => Number(isPinned(b.key)) - Number(isPinned(a.key))) : [];
  useNamesAhead(conversations.map(({ key }) => key));
  const showsPeople = hasMessages && (tab === 'all' || tab === 'dms');
  const showsChannels = tab === 'all' || tab === 'channels';
  const inChannels = tab === 'all' || tab === 'messages';
  const { hits, isSearching } = useMessageSearch(
    tab === 'channels' || tab === 'servers' ? '' : text,
    community,
    inChannels ? channels : NO_CHANNELS,
    { self, conversations: showsPeople ? new Set<string>(conversations.map(({ key }) => key)) : NOBODY },
  );
  const go = (path: string, conversation?: DmConversationKey) => {
    onClose();
    if (conversation) reopen(conversation);
    void navigate(path);
  };
  const nameOf = (id: string) => {
    const channel = channels.find(({ idHex }) => idHex === id);
    return channel ? channelName(channel) : '';
  };
  const isOffered = { ...SCOPES_OFFERED, dms: hasMessages };
  const tabs = (Object.keys(SCOPES) as Tab[]).filter((each) => isOffered[each]);
  return (
    <CommandDialog open onOpenChange={(open) => !open && onClose()} title={formatMessage(MESSAGES.placeholder)}>
      <CommandInput
        // Otherwise the dialog focuses the field and selects its text, which the next letter would replace.
        // oxlint-disable-next-line jsx-a11y/no-autofocus
        autoFocus
        value={text}
        onValueChange={onText}
        placeholder={formatMessage(MESSAGES.placeholder)}
      />
      {/* Pressing a button here keeps the focus in the text field. */}
      <div
        className="-mb-1 flex flex-none gap-1 overflow-x-auto px-2 pt-2 pb-1 touch:[scrollbar-width:none]"
        onPointerDown={(event) => event.preventDefault()}
      >
        {tabs.map((each) => (
          <button
            key={each}
            type="button"
            aria-pressed={each === tab}
            className="pill-tab max-sm:px-2.5"
            onClick={() => setTab(each === tab ? 'all' : each)}
          >
            {formatMessage(SCOPES[each])}
          </button>
        ))}
      </div>
      {isLoading && showsPeople && <Waiting text={formatMessage(MESSAGES.loadingDms)} />}
      {isSearching && hits.length === 0 && <Waiting text={formatMessage(MESSAGES.searching)} />}
      <CommandList ref={list} className="max-h-[min(28rem,60dvh)]">
        {!isSearching && !(isLoading && showsPeople) && (
          <CommandEmpty>{formatMessage(MESSAGES.noResults)}</CommandEmpty>
        )}
        {showsPeople && conversations.length > 0 && (
          <CommandGroup heading={formatMessage(HEADINGS.directMessages)}>
            {conversations.map(({ key, peers }, at) => (
              // The entered text must be searched in all rows, so none is deferred then.
              <DeferredRow
                key={`${key} ${text !== ''}`}
                active={text === '' && at >= ROWS_AT_ONCE}
                minHeight={ROW_PX}
                rootRef={list}
              >
                <DmItem
                  id={key}
                  peers={peers}
                  isAvatarLate={text !== '' && at >= ROWS_AT_ONCE}
                  list={list}
                  onSelect={() => go(pathTo(key), key)}
                />
              </DeferredRow>
            ))}
          </CommandGroup>
        )}
        {showsChannels && rooms.length > 0 && (
          <CommandGroup heading={formatMessage(HEADINGS.channels)}>
            {rooms.map(({ id, isPrivate, name, path, space, view }) => (
              <CommandItem key={path} value={`${name} ${space} ${id}`} onSelect={() => go(path)}>
                <ChannelGlyph isPrivate={isPrivate} view={view} />
                <span className="truncate">{name}</span>
                <span className="ms-auto max-w-1/3 flex-none truncate text-xs text-muted-foreground">{space}</span>
              </CommandItem>
            ))}
          </CommandGroup>
        )}
        {hits.length > 0 && (
          <CommandGroup heading={formatMessage(tab === 'dms' ? HEADINGS.dmMessages : HEADINGS.messages)}>
            {hits.map((hit) => (
              <MessageItem
                key={hit.id}
                hit={hit}
                source={
                  'channelId' in hit.place ? (
                    `${nameOf(hit.place.channelId)} · ${community?.name ?? ''}`
                  ) : (
                    <DmSource conversation={hit.place.conversation} />
                  )
                }
                onSelect={() => go(hit.path, 'conversation' in hit.place ? hit.place.conversation : undefined)}
              />
            ))}
          </CommandGroup>
        )}
        {(tab === 'all' || tab === 'servers') && spaces.length > 0 && (
          <CommandGroup heading="OSTREL">
            {spaces.map(({ id, name, path }) => (
              <CommandItem key={path} value={`${name} ${id}`} onSelect={() => go(path)}>
                <Server aria-hidden />
                {name}
              </CommandItem>
            ))}
          </CommandGroup>
        )}
        {tab === 'all' && (
          <CommandGroup heading={formatMessage(HEADINGS.goTo)}>
            {hasMessages && (
              <CommandItem value="direct messages dms" onSelect={() => go('/dm')}>
                <MessageCircle aria-hidden />
                {formatMessage(MESSAGES.directMessages)}
              </CommandItem>
            )}
            <CommandItem
              value="settings preferences"
              onSelect={() => {
                onClose();
                settings.show();
              }}
            >
              <Settings aria-hidden />
              {formatMessage(COMMON_MESSAGES.settings)}
            </CommandItem>
          </CommandGroup>
        )}
      </CommandList>
    </CommandDialog>
  );
}

interface Place {
  readonly id: string;
  readonly name: string;
  readonly path: string;
}

interface Room extends Place, Pick<ChannelGlyphProps, 'isPrivate' | 'view'> {
  readonly space: string;
}

/** The account's community and servers, with their channels. */
function listPlaces(
  community: Community | undefined,
  channels: readonly CommunityChannel[],
  channelName: (channel: CommunityChannel) => string,
  servers: readonly JoinedServer[],
): { readonly rooms: readonly Room[]; readonly spaces: readonly Place[] } {
  const inCommunity = community && ({ kind: 'tavrine', communityId: community.idHex } as const);
  return {
    spaces: [
      ...(community && inCommunity
        ? [{ id: `t2:${community.idHex}`, name: community.name, path: buildRoutePath(inCommunity) }]
        : []),
      ...servers.map(({ name, relay }) => ({
        id: relay,
        name,
        path: buildRoutePath({ kind: 'nip29', relayUrl: relay }),
      })),
    ],
    rooms: [
      ...(community && inCommunity
        ? channels.map((channel) => {
            const { idHex: id, isPrivate, view } = channel;
            const path = buildRoutePath({ ...inCommunity, channelId: id });
            return { id, isPrivate, view, name: channelName(channel), space: community.name, path };
          })
        : []),
      ...servers.flatMap(({ groups, name: space, relay }) => {
        const { forums, streams } = planSections(groups, NOBODY);
        return [...streams, ...forums].map(({ id, isPrivate, name }) => {
          return { id, isPrivate, name, space, path: buildRoutePath({ kind: 'nip29', relayUrl: relay, groupId: id }) };
        });
      }),
    ],
  };
}

const pathTo = (conversation: DmConversationKey): string => buildRoutePath({ kind: 'dm', peer: conversation });

function useMessageSearch(
  typed: string,
  community: Community | undefined,
  channels: readonly CommunityChannel[],
  places: Pick<SearchedPlaces, 'self' | 'conversations'>,
) {
  const text = typed.trim();
  const [answer, setAnswer] = useState<{ readonly to: string; readonly found?: FoundMessages }>();
  const standing = useStandingMessages(community, channels);
  const { conversations, self } = places;
  const { mutedPubkeys } = useMuteList();
  const communityId = community?.idHex;
  const channelIds = channels.map(({ idHex }) => idHex);
  const texts = useMessageTexts(text && channels.length > 0 ? communityId : undefined, channelIds);
  // A string, because the arrays are new in each render while their content rarely changes.
  const question = text && [text, communityId, ...channelIds, ...conversations, texts?.revision].join();
  useEffect(() => {
    if (!question) return undefined;
    const stop = new AbortController();
    const timer = setTimeout(() => {
      searchAllMessages(text, { self, community, channelIds, conversations }, stop.signal).then(
        (found) => !stop.signal.aborted && setAnswer({ to: question, found }),
        () => !stop.signal.aborted && setAnswer({ to: question }),
      );
    }, SEARCH_DELAY_MS);
    return () => {
      clearTimeout(timer);
      stop.abort();
    };
    // eslint-disable-next-line react-hooks/exhaustive-deps
  }, [question]);
  const { fromPeople = [], inChannels = NOTHING_FOUND } = (question && answer?.found) || {};
  const ofChannels = community ? standing.among(inChannels).map((row) => channelHit(community, row)) : [];
  return {
    hits: [...ofChannels, ...fromPeople.filter(({ author }) => !mutedPubkeys.has(author))]
      .toSorted((a, b) => b.createdAt - a.createdAt)
      .slice(0, MAX_HITS),
    isSearching: question !== '' && (answer?.to !== question || texts?.isComplete === false),
  };
}

const Waiting = ({ text }: { readonly text: string }) => (
  <p role="status" className="flex items-center gap-2 px-3 py-2 text-muted-foreground">
    <Spinner className="size-4" />
    {text}
  </p>
);

interface DmItemProps {
  readonly id: string;
  readonly peers: readonly Pubkey[];
  /** Loads the avatar only when it is visible: the first letter can match hundreds of people. */
  readonly isAvatarLate: boolean;
  readonly list: RefObject<HTMLDivElement | null>;
  readonly onSelect: () => void;
}

function DmItem({ id, isAvatarLate, list, onSelect, peers }: DmItemProps) {
  const { formatMessage } = useAppIntl();
  const { name, searchText } = useDmConversationName(peers);
  return (
    <CommandItem
      value={`${name} ${searchText} ${id}`}
      onSelect={onSelect}
      className="[contain-intrinsic-height:2.25rem] [content-visibility:auto]"
    >
      <span className="flex size-7 flex-none">
        <DeferredRow active={isAvatarLate} minHeight={AVATAR_PX} rootRef={list}>
          <ConversationAvatar peers={peers} sizePx={AVATAR_PX} />
        </DeferredRow>
      </span>
      <span className="min-w-0">
        <span className="block truncate">{name}</span>
        <span className="block text-xs text-muted-foreground">
          {peers.length > 1
            ? formatMessage(MESSAGES.peopleCount, { count: peers.length })
            : formatMessage(MESSAGES.directMessage)}
        </span>
      </span>
    </CommandItem>
  );
}

function DmSource({ conversation }: { readonly conversation: DmConversationKey }) {
  const { formatMessage } = useAppIntl();
  const { name } = useDmConversationName(splitPeerKey(conversation));
  return formatMessage(MESSAGES.dmMessageSource, { conversation: name });
}

interface MessageItemProps {
  readonly hit: MessageHit;
  readonly source: ReactNode;
  readonly onSelect: () => void;
}

function MessageItem({ hit: { author, content, createdAt, id }, onSelect, source }: MessageItemProps) {
  const line = content.replaceAll(/\s+/g, ' ').trim();
  return (
    <CommandItem value={`${line} ${id}`} onSelect={onSelect}>
      <PersonAvatar pubkey={author} className="size-7" />
      <span className="min-w-0">
        <span className="block truncate">
          <ReplyPreviewText content={content} />
        </span>
        <span className="block truncate text-xs text-muted-foreground">
          <UserName pubkey={author} /> · {source} · {formatShortAge(createdAt)}
        </span>
      </span>
    </CommandItem>
  );
}
