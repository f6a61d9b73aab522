import { FolderInput, FolderPlus, MessagesSquare, Trash2 } from 'lucide-react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useMessageTools } from '#src/community/view/message-tools.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { DIALOG_TEXTS } from '../dialogs/dialog-texts.ts';
import { TOPIC_TEXTS } from '../topics/topic-messages.ts';
import { useTopicMoves } from '../topics/use-topic-moves.ts';

const MESSAGES = messageDescriptorMap({
  short: { id: 'topics.selectedShort', defaultMessage: 'Selected: {count}' },
  count: {
    id: 'topics.selectedCount',
    defaultMessage: '{count, plural, one {# selected message} other {# selected messages}}',
  },
  dialog: { id: 'topics.selectionDialog', defaultMessage: 'Dialog' },
  move: { id: 'topics.selectionMove', defaultMessage: 'Move' },
  add: { id: 'topics.selectionAdd', defaultMessage: 'Topics' },
  delete: { id: 'topics.deleteSelected', defaultMessage: 'Delete messages' },
});

/** The bar above the messages during a selection, with the actions for all selected messages. */
export function SelectionBar() {
  const { formatMessage } = useAppIntl();
  const { channels, community } = useCommunityPage();
  const { allowed } = useTopicMoves(community, channels);
  const { choose, chosen } = useMessageTools();
  const open = useOpenPageDialog();
  if (!chosen) return null;
  const messages = [...chosen.values()];
  const count = messages.length;
  const common = { size: 'small', disabled: count === 0 } as const;
  return (
    <div
      role="toolbar"
      aria-label={formatMessage(MESSAGES.count, { count })}
      className="flex flex-none flex-wrap items-center gap-1.5 border-b border-line bg-background px-4 py-1.5 swipes:px-3"
    >
      <span
        role="status"
        title={formatMessage(MESSAGES.count, { count })}
        className="me-auto text-sm font-medium tabular-nums"
      >
        {formatMessage(MESSAGES.short, { count })}
      </span>
      <div className="flex gap-1.5 swipes:order-1 swipes:w-full swipes:flex-wrap swipes:[&_svg]:hidden swipes:*:flex-1">
        <Button
          {...common}
          icon={<MessagesSquare />}
          title={formatMessage(DIALOG_TEXTS.title)}
          onClick={() => open({ kind: 'editDialog', messages })}
        >
          {formatMessage(MESSAGES.dialog)}
        </Button>
        {allowed && (
          <>
            <Button
              {...common}
              icon={<FolderInput />}
              title={formatMessage(TOPIC_TEXTS.moveTitle)}
              onClick={() => open({ kind: 'placeMessages', operation: 'set', messages })}
            >
              {formatMessage(MESSAGES.move)}
            </Button>
            <Button
              {...common}
              icon={<FolderPlus />}
              title={formatMessage(TOPIC_TEXTS.addTopics)}
              onClick={() => open({ kind: 'placeMessages', operation: 'add', messages })}
            >
              {formatMessage(MESSAGES.add)}
            </Button>
          </>
        )}
        <Button
          {...common}
          icon={<Trash2 />}
          title={formatMessage(MESSAGES.delete)}
          onClick={() => open({ kind: 'deleteMessages', messages })}
        >
          {formatMessage(COMMON_MESSAGES.delete)}
        </Button>
      </div>
      <Button size="small" variant="ghost" onClick={() => choose?.(undefined)}>
        {formatMessage(COMMON_MESSAGES.cancel)}
      </Button>
    </div>
  );
}
