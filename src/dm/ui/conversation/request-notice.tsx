import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { ConversationTitle } from '../people/conversation-title.tsx';
import { useDmConversationName } from '../people/use-conversation-name.ts';

const MESSAGES = messageDescriptorMap({
  notFollowed: {
    id: 'dmsPage.request.notFollowed',
    defaultMessage: "{name} isn't someone you follow",
  },
  groupNotFollowed: {
    id: 'dmsPage.request.groupNotFollowed',
    defaultMessage: "{name} includes people you don't follow",
  },
  untilReply: { id: 'dmsPage.request.untilReply', defaultMessage: "They won't know until you reply." },
  untilReplyGroup: {
    id: 'dmsPage.request.untilReplyGroup',
    defaultMessage: 'Nobody here will know until you reply.',
  },
  accept: { id: 'dmsPage.request.accept', defaultMessage: 'Accept' },
  block: { id: 'dmsPage.block', defaultMessage: 'Block' },
});

export interface MessageRequestNoticeProps {
  readonly peers: readonly Pubkey[];
  readonly onAccept: () => void;
  /** Undefined for groups, because only single users can be blocked. */
  readonly onBlock: (() => void) | undefined;
}

/** Above the composer: asks whether to accept a message request. */
export function MessageRequestNotice({ onAccept, onBlock, peers }: MessageRequestNoticeProps) {
  const { formatMessage } = useAppIntl();
  const { name } = useDmConversationName(peers);
  const isGroup = peers.length > 1;
  return (
    <section className="mx-4 mb-2 flex flex-none items-center gap-3 border-t border-line pt-3 swipes:mx-3">
      <div className="min-w-0 flex-1 text-sm">
        <p className="line-clamp-3 wrap-anywhere">
          {formatMessage(isGroup ? MESSAGES.groupNotFollowed : MESSAGES.notFollowed, {
            name: (
              <strong className="font-semibold">
                <ConversationTitle peers={peers} name={name} />
              </strong>
            ),
          })}
        </p>
        <p className="text-muted-foreground">
          {formatMessage(isGroup ? MESSAGES.untilReplyGroup : MESSAGES.untilReply)}
        </p>
      </div>
      {onBlock && (
        <Button size="small" onClick={onBlock}>
          {formatMessage(MESSAGES.block)}
        </Button>
      )}
      <Button variant="primary" size="small" onClick={onAccept}>
        {formatMessage(MESSAGES.accept)}
      </Button>
    </section>
  );
}
