import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { useDmSharedCommunities } from '../../side/use-shared-communities.ts';
import { ConversationTitle } from '../people/conversation-title.tsx';
import { useDmConversationName } from '../people/use-conversation-name.ts';

const MESSAGES = messageDescriptorMap({
  notFollowed: {
    id: 'dmsPage.request.notFollowed',
    defaultMessage: "{name} isn't someone you follow{shared, select, yes { · also in {community}} other {}}",
  },
  groupNotFollowed: {
    id: 'dmsPage.request.groupNotFollowed',
    defaultMessage: "{name} includes people you don't follow{shared, select, yes { · also in {community}} other {}}",
  },
  replyToAccept: { id: 'dmsPage.request.replyToAccept', defaultMessage: "Reply to accept. They aren't notified." },
  replyToAcceptGroup: {
    id: 'dmsPage.request.replyToAcceptGroup',
    defaultMessage: 'Reply to accept. Nobody here is notified.',
  },
  block: { id: 'dmsPage.block', defaultMessage: 'Block' },
});

export interface MessageRequestNoticeProps {
  readonly peers: readonly Pubkey[];
  /** Missing for a group: one blocks people. */
  readonly onBlock: (() => void) | undefined;
}

/** Says above the composer what an answer to a stranger does. */
export function MessageRequestNotice({ onBlock, peers }: MessageRequestNoticeProps) {
  const { formatMessage } = useAppIntl();
  const { name } = useDmConversationName(peers);
  const [peer = ''] = peers;
  const isGroup = peers.length > 1;
  const community = useDmSharedCommunities([peer], !isGroup).get(peer);
  return (
    <section className="mx-4 mb-2 flex flex-none items-center gap-3 border-t border-line pt-3 swipes:mx-3">
      <div className="min-w-0 flex-1 text-sm">
        <p>
          {formatMessage(isGroup ? MESSAGES.groupNotFollowed : MESSAGES.notFollowed, {
            name: (
              <strong className="font-semibold">
                <ConversationTitle peers={peers} name={name} />
              </strong>
            ),
            shared: community ? 'yes' : 'no',
            community,
          })}
        </p>
        <p className="text-muted-foreground">
          {formatMessage(isGroup ? MESSAGES.replyToAcceptGroup : MESSAGES.replyToAccept)}
        </p>
      </div>
      {onBlock && (
        <Button variant="destructive" size="small" onClick={onBlock}>
          {formatMessage(MESSAGES.block)}
        </Button>
      )}
    </section>
  );
}
