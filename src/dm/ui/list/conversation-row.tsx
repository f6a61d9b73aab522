import { Phone } from 'lucide-react';
import { memo, type MouseEvent, type ReactNode } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SovraPill } from '#src/personal/sovra/sovra-pill.tsx';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { Link } from '#src/shell/routes/router.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import type { EventTags } from '#src/shell/ui/people/people-context.ts';
import { UnreadDot } from '#src/shell/ui/status/unread-dot.tsx';
import { BotPill } from '#src/chat/timeline/message/row/bot-pill.tsx';
import { ReplyPreviewText } from '#src/chat/timeline/message/reply-line.tsx';
import { splitPeerKey } from '../../conversation-key.ts';
import type { DmConversationKey } from '../../types.ts';
import { ConversationAvatar } from '../people/conversation-avatar.tsx';
import { ConversationTitle } from '../people/conversation-title.tsx';
import { useDmConversationName } from '../people/use-conversation-name.ts';
import { HighlightedText } from './highlighted-text.tsx';
import { plainLetters } from '#src/core/plain-letters.ts';

const MESSAGES = messageDescriptorMap({
  encrypted: { id: 'dmsPage.row.encrypted', defaultMessage: 'Encrypted message' },
  inCall: { id: 'dmsPage.row.inCall', defaultMessage: 'Voice call in progress' },
  unread: { id: 'dmsPage.row.unread', defaultMessage: 'Unread messages' },
});

const AVATAR_PX = 48;
/** The height reserved for a row that hasn't rendered yet. */
export const ROW_PX = 68;

export interface ConversationRowProps {
  readonly conversation: DmConversationKey;
  /** The text of the newest message; undefined while it is encrypted. */
  readonly text: string | undefined;
  /** Whether there is a newest message and previews are enabled. */
  readonly hasPreview: boolean;
  /** The tags of the newest message. */
  readonly tags: EventTags | undefined;
  /** The search text as typed. */
  readonly query: string;
  /** The text of a message that matches the search. */
  readonly messageMatch: string | undefined;
  readonly matchId: string | undefined;
  readonly isUnread: boolean;
  readonly isInCall: boolean;
  readonly isActive: boolean;
  readonly onSelect: (key: DmConversationKey) => void;
  readonly onContextMenu: (event: MouseEvent, key: DmConversationKey) => void;
}

/** A row of the list. During a search, it renders nothing unless it matches. */
export const ConversationRow = memo(function ConversationRow(props: ConversationRowProps) {
  const { conversation, isActive, isUnread, matchId, messageMatch, query } = props;
  const { formatMessage } = useAppIntl();
  const peers = splitPeerKey(conversation);
  const { emojiTags, metadata, name, peopleText } = useDmConversationName(peers);
  const wanted = query.trim().toLowerCase();
  const isNamed = plainLetters(`${name} ${peopleText}`).includes(plainLetters(wanted));
  if (!isNamed && !messageMatch) return null;
  // When the name matches, the user wants to continue the conversation, not to jump to an old message that mentions the
  // name.
  const messageId = isNamed ? undefined : matchId;
  return (
    <Link
      to={buildRoutePath({ kind: 'dm', peer: conversation, messageId })}
      data-conversation={conversation}
      data-held-menu=""
      aria-current={isActive ? 'page' : undefined}
      onClick={() => props.onSelect(conversation)}
      onContextMenu={(event) => props.onContextMenu(event, conversation)}
      className={cn(ROW, 'group', isActive ? 'bg-primary/16' : 'hover:bg-wash')}
    >
      <ConversationAvatar peers={peers} sizePx={AVATAR_PX} />
      <span className="grid min-w-0 flex-1">
        <span className="flex min-w-0 items-center gap-1.5">
          <span className={cn('truncate text-base', isUnread || isActive ? 'font-semibold' : 'font-medium')}>
            {wanted ? (
              <HighlightedText text={name} query={query} tags={emojiTags} />
            ) : (
              <ConversationTitle peers={peers} name={name} />
            )}
          </span>
          <BotPill metadata={metadata} />
          <SovraPill metadata={metadata} interactive={false} />
        </span>
        <PreviewLine {...props} wanted={wanted} />
      </span>
      {props.isInCall ? (
        <span
          role="img"
          aria-label={formatMessage(MESSAGES.inCall)}
          className="grid size-6 flex-none place-items-center rounded-full bg-success text-success-foreground"
        >
          <Phone className="size-3.5" />
        </span>
      ) : (
        isUnread && <UnreadDot label={formatMessage(MESSAGES.unread)} />
      )}
    </Link>
  );
});

/** The first letter of a search can match hundreds of rows, so the browser skips rendering those out of view. */
export const ROW =
  'cut-sm flex min-h-17 w-full items-center gap-3 px-2 py-2 text-start transition-colors duration-120 select-none [content-visibility:auto]';

type PreviewLineProps = Pick<
  ConversationRowProps,
  'hasPreview' | 'isUnread' | 'messageMatch' | 'query' | 'tags' | 'text'
> & { readonly wanted: string };

function PreviewLine({ hasPreview, isUnread, messageMatch, query, tags, text, wanted }: PreviewLineProps): ReactNode {
  const { formatMessage } = useAppIntl();
  const line = messageMatch ?? (hasPreview ? text : undefined);
  if (line === undefined && !hasPreview) return null;
  return (
    <span
      className={cn(
        'truncate text-sm group-aria-[current]:text-foreground',
        isUnread ? 'text-foreground' : 'text-muted-foreground',
      )}
    >
      {line === undefined ? (
        formatMessage(MESSAGES.encrypted)
      ) : wanted && line.toLowerCase().includes(wanted) ? (
        <HighlightedText text={line} query={query} tags={tags} />
      ) : (
        <ReplyPreviewText content={line} {...(tags && { tags })} />
      )}
    </span>
  );
}
