import type { ConversationMessageProps } from '#src/chat/conversation/conversation-message.tsx';
import type { ConversationProps } from '#src/chat/conversation/types.ts';
import { useSteady } from '#src/chat/conversation/use-steady.ts';
import type { ReplyTarget, TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import type { ArrivalsByChannel } from '../source-channel.tsx';
import { messageChannelId } from '../topics/topic-moves.ts';
import { DialogBranchReplies } from './dialog-branch-replies.tsx';
import { type DialogFlow, threadRootOf } from './dialog-flow.ts';
import type { DialogAnchor } from './fold-dialogs.ts';
import type { OpenBranchAt } from './use-open-branch.ts';

export interface BranchRowsInput {
  readonly flow: DialogFlow;
  readonly goesOnIn: DialogAnchor | undefined;
  readonly arrivals: ArrivalsByChannel;
  readonly known: readonly TimelineMessage[];
  readonly canWrite: boolean;
  readonly openBranch: OpenBranchAt;
}

/** How a dialog's list shows the messages of branches: grouped together, and with replies going to their branch. */
export function useBranchRows({ arrivals, canWrite, flow, goesOnIn, known, openBranch }: BranchRowsInput) {
  const { branches, messages } = flow;
  const open = useSteady((message: TimelineMessage) => openBranch(message, message));
  const answer = useSteady((target: ReplyTarget) => {
    const message = messages.find(({ id }) => id === target.id);
    if (message) openBranch(message, target);
  });
  const listed = new Set(messages.map(({ id }) => id));
  const branchOf = (message: TimelineMessage | undefined) => message && branches.get(message.id);
  const beginnings = new Set(
    messages.filter((message, at) => branchOf(message) !== branchOf(messages[at - 1])).map(({ id }) => id),
  );
  /** In each thread, the last message of the dialog links to the replies that the dialog doesn't show. */
  const lastInThread = new Map(
    messages.filter((message) => !branchOf(message)).map((message) => [threadRootOf(message), message.id]),
  );
  const unlistedReplies = (message: TimelineMessage) => {
    const rootId = threadRootOf(message);
    if (lastInThread.get(rootId) !== message.id) return undefined;
    const replies = arrivals.get(messageChannelId(message)!)?.transport.threadRepliesFor?.(rootId);
    return replies?.every(({ id }) => listed.has(id)) ? undefined : replies;
  };

  const aroundMessage: ConversationProps['aroundMessage'] = (message) => {
    const branch = branchOf(message);
    const isFirst = beginnings.has(message.id);
    if (!branch) return isFirst ? { beginsGroup: true, draw: (row) => row } : undefined;
    return {
      beginsGroup: isFirst,
      draw: (row) => (
        <DialogBranchReplies
          branch={branch}
          isFirst={isFirst}
          root={known.find(({ id }) => id === branch.rootId)}
          onOpen={() => openBranch(known.find(({ id }) => id === branch.rootId) ?? branch.replies[0]!)}
        >
          {row}
        </DialogBranchReplies>
      ),
    };
  };
  return {
    aroundMessage,
    /** The properties that differ for messages outside of the thread in which the dialog continues. */
    changesOf: (message: TimelineMessage): Partial<ConversationMessageProps> | undefined =>
      threadRootOf(message) === goesOnIn?.id
        ? undefined
        : { onOpenThread: open, onReply: canWrite ? answer : undefined, replies: unlistedReplies(message) },
  };
}
