import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { GitWorkItem } from '#src/core/nostr/git-tickets.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';
import type { MessageExtras, ThreadOverrides } from '#src/chat/conversation/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { gitStatusAuthors } from '../model/ticket-status.ts';
import type { TicketView } from '../model/ticket-view.ts';
import { GIT_TEXTS } from '../timeline/git-texts.ts';
import { commentOnTicket, deleteTicketComment, editTicketComment, setTicketStatus } from '../writing/git-actions.ts';
import { useGitWriter } from '../writing/use-git-writer.ts';
import { TicketHeader } from './ticket-header.tsx';

const MESSAGES = messageDescriptorMap({
  comment: {
    id: 'gitTimeline.commentPlaceholder',
    defaultMessage:
      '{type, select, issue {Comment publicly on this issue…} other {Comment publicly on this pull request…}}',
  },
  signIn: {
    id: 'gitTimeline.signInToComment',
    defaultMessage:
      '{type, select, issue {Sign in to comment on this issue.} other {Sign in to comment on this pull request.}}',
  },
  deleteFailed: { id: 'gitTimeline.deleteCommentFailed', defaultMessage: "Couldn't delete comment" },
});

/** Other tags contain details about the community, and a comment here is public. */
const PUBLIC_TAGS = new Set(['emoji', 'imeta', 'p', 'q', 't']);
const noActions = () => [];
/** Every comment mentions the ticket's author, so the author would see all of them highlighted. */
const PLAIN: MessageExtras = { mentionHighlight: false };
const plainExtras = () => PLAIN;

/** Shows a ticket as a thread, with its comments as replies. New comments are public. */
export function useTicketThread(
  relaysOf: (ticket: GitWorkItem) => readonly RelayUrl[],
): (view: TicketView) => ThreadOverrides {
  const { formatMessage } = useAppIntl();
  const { members } = useCommunityPage();
  const me = useCurrentUser().user?.pubkey;
  const writerFor = useGitWriter();
  return (view) => {
    const { comments, repository, staff, ticket } = view;
    const { type } = ticket;
    const canWrite = me !== undefined;
    const writer = writerFor(relaysOf(ticket));
    const replies = comments.map(({ event }) => event);
    return {
      canWrite,
      title: formatMessage(type === 'issue' ? GIT_TEXTS.issue : GIT_TEXTS.pullRequest),
      placeholder: formatMessage(MESSAGES.comment, { type }),
      readOnlyNotice: !canWrite && (
        <p className="flex-none border-t border-line px-4 py-3 text-sm text-muted-foreground">
          {formatMessage(MESSAGES.signIn, { type })}
        </p>
      ),
      place: {
        groupId: `git:${ticket.id}`,
        mentionPubkeys: members,
        attachments: { isEncrypted: false, lifetimeSecs: 0 },
      },
      transport: {
        messages: [ticket.event],
        isLoading: false,
        canWrite,
        canModerate: false,
        threadRepliesFor: () => replies,
        sendThreadReply: (_, text, tags) =>
          commentOnTicket(
            writer,
            ticket,
            text,
            tags.filter(([name = '']) => PUBLIC_TAGS.has(name)),
          ),
        editMessage: (comment, text) => editTicketComment(writer, ticket, comment, text),
        deleteMessage: (comment) =>
          void deleteTicketComment(writer, ticket, comment).catch((error: unknown) =>
            toastFailure(formatMessage(MESSAGES.deleteFailed), error),
          ),
      },
      rootHeader: (
        <TicketHeader
          view={view}
          onSetStatus={
            me && gitStatusAuthors(ticket, staff).has(me)
              ? (kind) => setTicketStatus(writer, ticket, { address: repository, ...staff }, kind)
              : undefined
          }
        />
      ),
      rootReadOnly: true,
      nestedReplies: false,
      messageActions: noActions,
      messageExtras: plainExtras,
    };
  };
}
