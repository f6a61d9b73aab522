import { MessagesSquare, Pencil, Plus, Trash2 } from 'lucide-react';
import { useDeferredValue, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import {
  ContextMenu,
  ContextMenuContent,
  ContextMenuItem,
  ContextMenuTrigger,
} from '#src/shell/ui/menus/context-menu.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { ScrollArea } from '#src/shell/ui/panes/scroll-area.tsx';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { UnlessAway } from '#src/shell/ui/status/unless-away.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { hashtagAliasGroup, readHashtagAliases } from '#src/community/admin/metadata/hashtag-aliases.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useCommunityFeed } from '#src/community/view/feed/use-community-feed.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { useTopics } from '../topics/use-topics.ts';
import { DialogCard } from './dialog-card.tsx';
import { normalizeDialogTags } from './dialog-entries.ts';
import { DIALOG_TEXTS } from './dialog-texts.ts';
import { DialogView } from './dialog-view.tsx';
import type { FoldedDialog } from './fold-dialogs.ts';
import { HashtagMessageList } from './hashtag-message-list.tsx';
import { dialogRefs } from './load-dialog.ts';
import { messageTagger } from './message-tags.ts';
import { useDialogLinks } from './use-dialog-links.ts';
import { type Dialogs, useDialogs } from './use-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  intro: { id: 'dialogs.intro', defaultMessage: 'Find and continue conversations across topics.' },
  search: { id: 'dialogs.search', defaultMessage: 'Search dialogs, topics and hashtags' },
  empty: { id: 'dialogs.empty', defaultMessage: 'No dialogs yet. Start one or select messages in a chat.' },
  delete: { id: 'dialogs.delete', defaultMessage: 'Delete' },
  deleteTitle: { id: 'dialogs.deleteTitle', defaultMessage: 'Delete this dialog?' },
  deleteDescription: {
    id: 'dialogs.deleteDescription',
    defaultMessage:
      'This removes the dialog from OSTREL. Its original messages and branches remain in their conversations.',
  },
  deleteFailed: {
    id: 'dialogs.deleteFailed',
    defaultMessage: 'Could not delete the dialog. Check your connection and permissions.',
  },
});
const CARD_HEIGHT = '7.5rem';
const NO_CHANNELS: readonly CommunityChannel[] = [];

/** All dialogs of the community, or the one that the URL names. */
export function DialogsPane() {
  const route = parseRoutePath(useLocation().pathname);
  if (route?.kind === 'tavrine' && route.dialogId) return <DialogView key={route.dialogId} route={route} />;
  return <DialogList />;
}

function DialogList() {
  const { formatMessage } = useAppIntl();
  const { channels, community, me } = useCommunityPage();
  const known = useDialogs(community, channels);
  const openDialog = useOpenPageDialog();
  const { openAt } = useDialogLinks();
  const [search, setSearch] = useState('');
  const wanted = useDeferredValue(search.trim());
  const { found, tagged } = useFoundDialogs(known, wanted);
  const [deleting, setDeleting] = useState<FoldedDialog>();
  const isWaiting = known.dialogs.length === 0 && known.isLoading;
  const nothing = (
    <EmptyState icon={<MessagesSquare />} className={tagged && 'my-0!'}>
      {formatMessage(wanted.replace(/^#/, '') ? DIALOG_TEXTS.noResults : MESSAGES.empty)}
    </EmptyState>
  );

  return (
    <ScrollArea
      aria-label={formatMessage(DIALOG_TEXTS.title)}
      className="flex min-h-0 flex-1 flex-col gap-3 p-4 swipes:p-3"
    >
      <header className="flex max-w-3xl flex-wrap items-center gap-3">
        <h2 className="sr-only">{formatMessage(DIALOG_TEXTS.title)}</h2>
        <p className="min-w-0 flex-[1_1_12rem] text-sm text-muted-foreground">{formatMessage(MESSAGES.intro)}</p>
        {me && (
          <Button icon={<Plus />} onClick={() => openDialog({ kind: 'editDialog', messages: [] })}>
            {formatMessage(DIALOG_TEXTS.create)}
          </Button>
        )}
      </header>
      <SearchField
        className="max-w-3xl flex-none"
        placeholder={formatMessage(MESSAGES.search)}
        value={search}
        onChange={setSearch}
      />
      {isWaiting && (
        <UnlessAway relays={community?.relays}>
          <div className="grid max-w-3xl gap-3">
            {['a', 'b', 'c'].map((key) => (
              <Skeleton key={key} className="h-27 rounded-sm" />
            ))}
          </div>
        </UnlessAway>
      )}
      {!isWaiting &&
        found.length === 0 &&
        (known.dialogs.length > 0 ? nothing : <UnlessAway relays={community?.relays}>{nothing}</UnlessAway>)}
      <div>
        <RowBlocks items={found} rowHeight={CARD_HEIGHT}>
          {(dialog) => (
            <li key={dialog.id} className="max-w-3xl pb-3">
              <CardWithMenu
                dialog={dialog}
                canChange={known.canChange(dialog)}
                onOpen={() => openAt(dialog.id)}
                onDelete={() => setDeleting(dialog)}
              />
            </li>
          )}
        </RowBlocks>
      </div>
      {tagged && <HashtagMessageList messages={tagged} />}
      {deleting && <DeleteDialog onClose={() => setDeleting(undefined)} onDelete={() => known.remove(deleting)} />}
    </ScrollArea>
  );
}

/** `tagged`: for a hashtag search, the messages with that hashtag or an equivalent one. */
function useFoundDialogs(known: Dialogs, wanted: string) {
  const { locale } = useAppIntl();
  const { channels, community, control } = useCommunityPage();
  const { nameOf } = useTopics();
  const isHashtag = wanted.startsWith('#');
  const { readMessages: messages } = useCommunityFeed(community, isHashtag ? channels : NO_CHANNELS);
  const text = wanted.replace(/^#/, '').toLocaleLowerCase(locale);
  const { dialogs } = known;
  if (!text) return { found: dialogs };
  if (isHashtag) {
    const tags = hashtagAliasGroup(wanted, readHashtagAliases(control?.metadata));
    const tagsOf = messageTagger(known, messages);
    const tagged = messages.filter((message) => hasTag(tagsOf(message), tags));
    const ids = new Set<string>(tagged.map(({ id }) => id));
    const isFound = (dialog: FoldedDialog) =>
      hasTag(dialog.tags, tags) || dialogRefs(dialog).some(({ id }) => ids.has(id));
    return { found: dialogs.filter(isFound), tagged };
  }
  const isNamed = ({ tags, title, topicIds }: FoldedDialog) =>
    [title, ...topicIds.map(nameOf)].some((name) => name.toLocaleLowerCase(locale).includes(text)) ||
    hasTag(tags, normalizeDialogTags([wanted]));
  return { found: dialogs.filter(isNamed) };
}

/** Also matches parts of tags. */
const hasTag = (tags: readonly string[], wanted: readonly string[]): boolean =>
  tags.some((tag) => wanted.some((one) => tag.includes(one)));

interface CardWithMenuProps {
  readonly dialog: FoldedDialog;
  readonly canChange: boolean;
  readonly onOpen: () => void;
  readonly onDelete: () => void;
}

function CardWithMenu({ canChange, dialog, onDelete, onOpen }: CardWithMenuProps) {
  const { formatMessage } = useAppIntl();
  const openDialog = useOpenPageDialog();
  const { copyLink } = useDialogLinks();
  const { nameOf, topics } = useTopics();
  const topicNames = dialog.topicIds.filter((id) => topics.some((topic) => topic.id === id)).map(nameOf);
  return (
    <ContextMenu>
      <ContextMenuTrigger asChild>
        <article aria-label={dialog.title} className="h-full">
          <DialogCard dialog={dialog} topicNames={topicNames} onOpen={onOpen} />
        </article>
      </ContextMenuTrigger>
      <ContextMenuContent>
        <ContextMenuItem onSelect={() => void copyLink(dialog.id)}>
          {formatMessage(COMMON_MESSAGES.copyLink)}
        </ContextMenuItem>
        {canChange && (
          <>
            <ContextMenuItem onSelect={() => openDialog({ kind: 'editDialog', dialogId: dialog.id, messages: [] })}>
              <Pencil aria-hidden />
              {formatMessage(DIALOG_TEXTS.edit)}
            </ContextMenuItem>
            <ContextMenuItem destructive onSelect={onDelete}>
              <Trash2 aria-hidden />
              {formatMessage(MESSAGES.delete)}
            </ContextMenuItem>
          </>
        )}
      </ContextMenuContent>
    </ContextMenu>
  );
}

interface DeleteDialogProps {
  readonly onClose: () => void;
  readonly onDelete: () => Promise<void>;
}

function DeleteDialog({ onClose, onDelete }: DeleteDialogProps) {
  const { formatMessage } = useAppIntl();
  const failed = formatMessage(MESSAGES.deleteFailed);
  const { error, isRunning, run } = useRun(failed);
  const remove = async () => {
    if ((await run(onDelete)) === undefined) onClose();
  };
  return (
    <ConfirmDialog
      tone="destructive"
      icon={<Trash2 />}
      title={formatMessage(MESSAGES.deleteTitle)}
      description={formatMessage(MESSAGES.deleteDescription)}
      confirmLabel={formatMessage(MESSAGES.delete)}
      busy={isRunning}
      error={error && failed}
      onCancel={() => !isRunning && onClose()}
      onConfirm={() => void remove()}
    />
  );
}
