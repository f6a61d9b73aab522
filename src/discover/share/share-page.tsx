import { FileText } from 'lucide-react';
import { useEffect, useState, useSyncExternalStore, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { CONFIGURED_COMMUNITY_ID } from '#src/core/config/build-config.ts';
import { isAndroid } from '#src/core/config/platform.ts';
import { formatByteSize } from '#src/core/media/file-names.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import {
  clearPendingShare,
  joinSharedTexts,
  setPendingShare,
  subscribePendingShare,
  unroutedShare,
  type SharedContent,
} from '#src/shell/launch/pending-share.ts';
import { readSharedFiles } from '#src/shell/launch/share-inbox.ts';
import { routeStateOf } from '#src/shell/routes/overlays.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import {
  CommandEmpty,
  CommandGroup,
  CommandInput,
  CommandItem,
  CommandList,
  CommandMenu,
} from '#src/shell/ui/menus/command.tsx';
import { DetailPage } from '#src/shell/ui/panes/detail-page.tsx';
import { drawEmojiText } from '#src/personal/emoji/render-custom-emojis.tsx';
import { attachmentOfTag, entryOf } from '#src/chat/composer/attach/attachment-entries.ts';
import { removeUrlsFromText } from '#src/chat/composer/forwarded-media.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { useChannelNames } from '#src/community/view/channel/use-channel-names.ts';
import { isForumView, useForumAsChat } from '#src/community/view/forum-channels.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import { useClosedDms } from '#src/dm/side/use-closed-dms.ts';
import { ShareDmRow } from './share-dm-row.tsx';
import { useSharePeers } from './use-share-peers.ts';

const MESSAGES = messageDescriptorMap({
  shareTo: { id: 'sharePage.shareTo', defaultMessage: 'Share to…' },
  forwardTo: { id: 'sharePage.forwardTo', defaultMessage: 'Forward to…' },
  dismiss: { id: 'sharePage.dismiss', defaultMessage: 'Dismiss' },
  preparing: { id: 'sharePage.preparing', defaultMessage: 'Preparing shared content…' },
  nothingShared: { id: 'sharePage.nothingShared', defaultMessage: 'Nothing shared' },
  searchPlaceholder: { id: 'sharePage.searchPlaceholder', defaultMessage: 'Search conversations…' },
  empty: { id: 'sharePage.empty', defaultMessage: 'No conversations found.' },
  directMessages: { id: 'sharePage.directMessages', defaultMessage: 'Direct messages' },
  channels: { id: 'sharePage.channels', defaultMessage: 'Channels' },
});

/** Chooses the conversation for shared or forwarded content. It is sent there, from the composer. */
export const SharePage = () => (
  <StartedConversationsProvider>
    <Share />
  </StartedConversationsProvider>
);

function Share() {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { forwardFrom } = routeStateOf(useLocation());
  const { content, isPreparing } = useContentToShare();
  const choose = (route: string) => {
    if (isPreparing) return;
    setPendingShare(content, route);
    void navigate(route, { replace: true });
  };
  const onDismiss = () => {
    clearPendingShare();
    void navigate(forwardFrom ?? '/', { replace: true });
  };
  return (
    <DetailPage
      title={formatMessage(forwardFrom ? MESSAGES.forwardTo : MESSAGES.shareTo)}
      dismiss={{ label: formatMessage(MESSAGES.dismiss), onDismiss }}
    >
      <Preview content={content} isPreparing={isPreparing} />
      <Destinations onChoose={choose} />
    </DetailPage>
  );
}

/** Content that is waiting for a conversation, or else the text in the page's URL. */
function useContentToShare() {
  const { search } = useLocation();
  const query = new URLSearchParams(search);
  const inboxId = query.get('inbox');
  const text = joinSharedTexts({ title: query.get('title'), text: query.get('text'), url: query.get('url') });
  const pending = useSyncExternalStore(subscribePendingShare, unroutedShare);
  const [isReading, setReading] = useState(inboxId !== null && !pending);
  useEffect(() => {
    if (!isReading || !inboxId) return undefined;
    let isGone = false;
    const show = (files: readonly File[]) => {
      if (isGone) return;
      if (files.length > 0) setPendingShare({ text, files, inboxId });
      setReading(false);
    };
    readSharedFiles(inboxId).then(show, () => show([])); // The text remains.
    return () => {
      isGone = true;
    };
  }, [inboxId, isReading, text]);
  // The Android app opens this page before it passes on the shared content.
  const isPreparing = isReading || (isAndroid() && !pending && !text);
  return { content: pending ?? { text, files: [] }, isPreparing };
}

interface PreviewProps {
  readonly content: SharedContent;
  readonly isPreparing: boolean;
}

function Preview({ content: { files, tags = [], text }, isPreparing }: PreviewProps) {
  const { formatMessage } = useAppIntl();
  const sent = tags.flatMap((tag) => attachmentOfTag(tag) ?? []);
  const words = removeUrlsFromText(
    text,
    sent.map(({ url }) => url),
  );
  const isEmpty = !words && files.length === 0 && sent.length === 0;
  return (
    <div className="cut frame space-y-2 bg-card p-3">
      {isPreparing || isEmpty ? (
        <p role="status" className="text-muted-foreground italic">
          {formatMessage(isPreparing ? MESSAGES.preparing : MESSAGES.nothingShared)}
        </p>
      ) : (
        <>
          {words && (
            <p className="max-h-32 overflow-y-auto wrap-anywhere whitespace-pre-wrap">
              {drawEmojiText({ text: words, tags })}
            </p>
          )}
          {sent.map(({ entries, label, url }) => (
            <FileLine key={url} name={label} bytes={Number(entryOf(entries, 'size'))} />
          ))}
          {files.map((file, at) => (
            <FileLine key={at} name={file.name} bytes={file.size} />
          ))}
        </>
      )}
    </div>
  );
}

const FileLine = ({ bytes, name }: { readonly bytes: number; readonly name: string }) => (
  <p className="flex items-center gap-2">
    <FileText aria-hidden className="size-4 flex-none text-muted-foreground" />
    <span className="truncate">{name}</span>
    <span className="num ms-auto flex-none text-xs text-muted-foreground">{formatByteSize(bytes)}</span>
  </p>
);

function Destinations({ onChoose }: { readonly onChoose: (route: string) => void }): ReactNode {
  const { formatMessage } = useAppIntl();
  const isTouch = useIsCoarsePointer();
  const isSignedIn = useCurrentUser().user !== undefined;
  const { reopen } = useClosedDms();
  const peers = useSharePeers();
  const forumAsChat = useForumAsChat();
  const community = useCommunity(CONFIGURED_COMMUNITY_ID);
  // Forums have no chat that could receive it.
  const channels = useCommunityChannels(community).filter((channel) => !isForumView(channel, forumAsChat));
  const nameOf = useChannelNames();
  return (
    <CommandMenu label={formatMessage(MESSAGES.searchPlaceholder)} className="cut frame bg-card">
      {/* oxlint-disable-next-line jsx-a11y/no-autofocus -- people come here to choose; on a phone the keyboard would cover the list */}
      <CommandInput autoFocus={!isTouch} placeholder={formatMessage(MESSAGES.searchPlaceholder)} />
      <CommandList className="max-h-none">
        <CommandEmpty>{formatMessage(MESSAGES.empty)}</CommandEmpty>
        {isSignedIn && peers.length > 0 && (
          <CommandGroup heading={formatMessage(MESSAGES.directMessages)}>
            {peers.map(({ isMediaHeld, isPinned, key, peer }) => (
              <ShareDmRow
                key={key}
                peer={peer}
                isPinned={isPinned}
                isMediaHeld={isMediaHeld}
                onSelect={() => {
                  reopen(key);
                  onChoose(buildRoutePath({ kind: 'dm', peer }));
                }}
              />
            ))}
          </CommandGroup>
        )}
        {community && channels.length > 0 && (
          <CommandGroup heading={formatMessage(MESSAGES.channels)}>
            {channels.map((channel) => {
              const { idHex, isPrivate, view } = channel;
              const name = nameOf(channel);
              return (
                <CommandItem
                  key={idHex}
                  value={`${name} ${community.name} ${idHex}`}
                  onSelect={() =>
                    onChoose(buildRoutePath({ kind: 'tavrine', communityId: community.idHex, channelId: idHex }))
                  }
                >
                  <ChannelGlyph isPrivate={isPrivate} view={view} />
                  <span className="truncate">{name}</span>
                  <span className="ms-auto max-w-1/3 flex-none truncate text-xs text-muted-foreground">
                    {community.name}
                  </span>
                </CommandItem>
              );
            })}
          </CommandGroup>
        )}
      </CommandList>
    </CommandMenu>
  );
}
