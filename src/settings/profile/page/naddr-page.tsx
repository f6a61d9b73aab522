import { FileQuestion, Palette, SmilePlus } from 'lucide-react';
import type { ReactNode } from 'react';
import { EMOJI_PACK_KIND, emojiPackTitle } from '#src/accounts/lists/emoji/emoji-pack.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { parseNostrId } from '#src/core/nostr/nostr-id.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { parseThemeEvent, THEME_DEFINITION_KIND } from '#src/personal/themes/theme-event.ts';
import { Link, usePageId } from '#src/shell/routes/router.tsx';
import { buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { DetailPage } from '#src/shell/ui/panes/detail-page.tsx';
import { ProfileCardProvider } from '#src/shell/ui/people/profile-preview-card.tsx';
import { NotFound } from '#src/shell/ui/status/not-found.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { parseRepositoryAnnouncement } from '#src/chat/render/cards/kinds/repository.ts';
import { EmbeddedNoteCard } from '#src/chat/render/quotes/embedded-note-card.tsx';
import { SharedEvent } from '#src/chat/render/quotes/shared-event.tsx';
import { useAddrEvent } from '#src/chat/render/quotes/use-event.ts';
import { useDiscoverRelays } from '#src/community/admin/listings/use-discover-relays.ts';
import { NoticePage } from '#src/discover/join/notice-page.tsx';
import { PackEmojis } from './pack-emojis.tsx';
import { ThemePreviewPanel } from './theme-preview-panel.tsx';

const MESSAGES = messageDescriptorMap({
  shared: { id: 'naddrPage.sharedEvent', defaultMessage: 'Shared event' },
  missingTitle: {
    id: 'naddrPage.missingTitle',
    defaultMessage: '{noun, select, theme {Missing theme} emojiPack {Missing emoji pack} other {Missing event}}',
  },
  missingBody: {
    id: 'naddrPage.missingBody',
    defaultMessage:
      "{noun, select, theme {Couldn't find this theme. It may have been deleted, or its relays are unreachable.} emojiPack {Couldn't find this emoji pack. It may have been deleted, or its relays are unreachable.} other {Couldn't find this event. It may have been deleted, or its relays are unreachable.}}",
  },
  browseDiscover: { id: 'naddrPage.browseDiscover', defaultMessage: 'Browse Discover' },
});

interface SharedKind {
  readonly noun: string;
  readonly icon?: ReactNode;
}

const KINDS: Readonly<Record<number, SharedKind>> = {
  [THEME_DEFINITION_KIND]: { noun: 'theme', icon: <Palette aria-hidden className="size-5" /> },
  [EMOJI_PACK_KIND]: { noun: 'emojiPack', icon: <SmilePlus aria-hidden className="size-5" /> },
};

/** The page for links to shared events, such as a theme or an emoji pack. */
export function NaddrPage() {
  const { formatMessage } = useAppIntl();
  const id = parseNostrId(usePageId().toLowerCase());
  const { addr, relays } = id?.kind === 'addr' ? id : {};
  const discoverRelays = useDiscoverRelays();
  const { data: event, isPending } = useAddrEvent(addr, [...(relays ?? []), ...discoverRelays]);
  if (!addr) return <NotFound />;
  const { noun, icon }: SharedKind = KINDS[addr.kind] ?? { noun: 'other' };
  if (event) {
    return (
      <ProfileCardProvider>
        <FoundEvent event={event} icon={icon} />
      </ProfileCardProvider>
    );
  }
  if (isPending) {
    return (
      <DetailPage title={<Skeleton className="h-5 w-40" />} icon={icon}>
        <Skeleton className="h-56 w-full" />
        <Skeleton className="h-52 w-full sm:max-w-80" />
      </DetailPage>
    );
  }
  return (
    <DetailPage title={formatMessage(MESSAGES.missingTitle, { noun })} icon={icon}>
      <NoticePage
        icon={icon ?? <FileQuestion />}
        title={formatMessage(MESSAGES.missingTitle, { noun })}
        text={formatMessage(MESSAGES.missingBody, { noun })}
      >
        <Link to="/discover" className={buttonClass({ variant: 'primary' })}>
          {formatMessage(MESSAGES.browseDiscover)}
        </Link>
      </NoticePage>
    </DetailPage>
  );
}

function FoundEvent({ event, icon }: { readonly event: Rumor; readonly icon: ReactNode }) {
  const { formatMessage } = useAppIntl();
  const theme = event.kind === THEME_DEFINITION_KIND ? parseThemeEvent(event) : undefined;
  if (theme) {
    return (
      <DetailPage title={theme.title} icon={icon}>
        <ThemePreviewPanel title={theme.title} colors={theme.colors} />
        <SharedEvent event={event} />
      </DetailPage>
    );
  }
  if (event.kind === EMOJI_PACK_KIND) {
    return (
      <DetailPage title={emojiPackTitle(event)} icon={icon}>
        <SharedEvent event={event} />
        <PackEmojis event={event} />
      </DetailPage>
    );
  }
  const title = tagValue(event.tags, 'title') || parseRepositoryAnnouncement(event)?.name;
  return (
    <DetailPage title={title || formatMessage(MESSAGES.shared)}>
      <EmbeddedNoteCard event={event} />
    </DetailPage>
  );
}
