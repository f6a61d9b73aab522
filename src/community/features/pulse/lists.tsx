// Modal dialogs with the full lists of which the page only shows the length.
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Dialog, DialogContent, DialogTitle } from '#src/shell/ui/overlays/dialog.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { DialogCard } from '../dialogs/dialog-card.tsx';
import type { FoldedDialog } from '../dialogs/fold-dialogs.ts';
import { HashtagMessageList } from '../dialogs/hashtag-message-list.tsx';
import { useTopics } from '../topics/use-topics.ts';
import { PULSE_MESSAGES } from './pulse-messages.ts';
import { ConversationRow, PersonRow } from './rows.tsx';
import type { PulseConversation, Tally } from './talk/pulse-feed.ts';

/** `message`: where the conversation or dialog is opened. */
export type ListEntry =
  | { readonly conversation: PulseConversation; readonly message: TimelineMessage }
  | { readonly dialog: FoldedDialog; readonly message: TimelineMessage | undefined }
  | { readonly person: Tally<string> };

export interface PulseList {
  readonly title: string;
  readonly entries: readonly ListEntry[];
  /** Messages with a hashtag, shown instead of `entries`. */
  readonly tagged?: readonly TimelineMessage[];
}

export interface ListDialogProps {
  readonly list: PulseList | undefined;
  readonly onClose: () => void;
  readonly onOpenMessage: (message: TimelineMessage) => void;
  readonly onOpenDialog: (dialog: FoldedDialog, message: TimelineMessage | undefined) => void;
}

export function ListDialog({ list, onClose, onOpenDialog, onOpenMessage }: ListDialogProps) {
  const { formatMessage } = useAppIntl();
  const leave = (action: () => void) => {
    onClose();
    action();
  };
  return (
    <Dialog open={list !== undefined} onOpenChange={onClose}>
      {list && (
        <DialogContent aria-describedby={undefined} className="max-h-[85dvh] content-start overflow-auto">
          <DialogTitle>{list.title}</DialogTitle>
          {list.tagged && <HashtagMessageList messages={list.tagged} onLeave={onClose} />}
          {!list.tagged && list.entries.length === 0 && (
            <p className="text-muted-foreground">{formatMessage(PULSE_MESSAGES.noData)}</p>
          )}
          <ul className="grid min-w-0 gap-1">
            {list.entries.map((entry) => (
              <li key={keyOf(entry)} className="min-w-0">
                <Entry
                  entry={entry}
                  onOpenDialog={(dialog, message) => leave(() => onOpenDialog(dialog, message))}
                  onOpenMessage={(message) => leave(() => onOpenMessage(message))}
                />
              </li>
            ))}
          </ul>
        </DialogContent>
      )}
    </Dialog>
  );
}

const keyOf = (entry: ListEntry): string =>
  'person' in entry ? entry.person.id : 'dialog' in entry ? entry.dialog.id : entry.conversation.id;

interface EntryProps extends Pick<ListDialogProps, 'onOpenDialog' | 'onOpenMessage'> {
  readonly entry: ListEntry;
}

function Entry({ entry, onOpenDialog, onOpenMessage }: EntryProps) {
  const { topics } = useTopics();
  if ('person' in entry) return <PersonRow person={entry.person} onOpen={onOpenMessage} />;
  if ('dialog' in entry) {
    const { dialog, message } = entry;
    return <DialogEntry dialog={dialog} onOpen={() => onOpenDialog(dialog, message)} />;
  }
  const { conversation, message } = entry;
  return <ConversationRow conversation={conversation} topics={topics} onOpen={() => onOpenMessage(message)} />;
}

export interface DialogEntryProps {
  readonly dialog: FoldedDialog;
  readonly onOpen: () => void;
}

export function DialogEntry({ dialog, onOpen }: DialogEntryProps) {
  const { nameOf, topics } = useTopics();
  const topicNames = dialog.topicIds.filter((id) => topics.some((topic) => topic.id === id)).map(nameOf);
  return <DialogCard dialog={dialog} topicNames={topicNames} onOpen={onOpen} />;
}
