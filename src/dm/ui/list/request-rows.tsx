import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useDm17ListHistory } from '../../conversation/use-dm17-list-history.ts';
import type { DmConversationKey } from '../../types.ts';
import type { ConversationListRow } from './assemble-rows.ts';
import { ListedConversations, type SharedRowProps } from './listed-conversations.tsx';

const MESSAGES = messageDescriptorMap({
  description: {
    id: 'dmsPage.requests.description',
    defaultMessage:
      "Messages from people you don't follow. Reply to one and it moves to your inbox. Nobody here is told you've seen theirs.",
  },
  dismissAll: { id: 'dmsPage.requests.dismissAll', defaultMessage: 'Dismiss all' },
  loadOlder: { id: 'dmsPage.requests.loadOlder', defaultMessage: 'Look for older requests' },
  looking: { id: 'dmsPage.requests.looking', defaultMessage: 'Looking…' },
  exhausted: { id: 'dmsPage.requests.exhausted', defaultMessage: "That's everything your relays still have." },
  olderFound: {
    id: 'dmsPage.requests.olderFound',
    defaultMessage:
      '{count, plural, =0 {No older requests found.} one {Found # older request.} other {Found # older requests.}}',
  },
});

export interface RequestRowsProps {
  readonly rows: readonly ConversationListRow[];
  readonly rowProps: SharedRowProps;
  readonly onDismissAll: () => void;
}

/** Message requests from strangers. */
export function RequestRows({ onDismissAll, rowProps, rows }: RequestRowsProps) {
  const { formatMessage } = useAppIntl();
  return (
    <>
      <div className="grid justify-items-start gap-3 px-2 pt-1 pb-3">
        <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.description)}</p>
        {rows.length > 1 && (
          <Button size="small" onClick={onDismissAll}>
            {formatMessage(MESSAGES.dismissAll)}
          </Button>
        )}
      </div>
      <ListedConversations {...rowProps} rows={rows} />
      <OlderRequests rows={rows} />
    </>
  );
}

function OlderRequests({ rows }: Pick<RequestRowsProps, 'rows'>) {
  const { formatMessage } = useAppIntl();
  const { hasMore, isLoading, loadOlder } = useDm17ListHistory();
  const [found, setFound] = useState<readonly DmConversationKey[]>();
  const searchOlder = async () => {
    setFound(undefined);
    setFound(await loadOlder());
  };
  const count = rows.filter(({ key }) => found?.includes(key)).length;
  return (
    <div className="grid justify-items-center gap-2 px-2 py-4 text-center text-sm text-muted-foreground">
      {hasMore ? (
        <Button size="small" busy={isLoading} onClick={() => void searchOlder()}>
          {formatMessage(isLoading ? MESSAGES.looking : MESSAGES.loadOlder)}
        </Button>
      ) : (
        <p>{formatMessage(MESSAGES.exhausted)}</p>
      )}
      {found && <p role="status">{formatMessage(MESSAGES.olderFound, { count })}</p>}
    </div>
  );
}
