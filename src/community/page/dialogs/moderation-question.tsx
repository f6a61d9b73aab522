import { useEffect, useRef, useState } from 'react';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { closeOpenMenu } from '#src/shell/gestures/close-open-menu.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '#src/shell/ui/overlays/alert-dialog.tsx';
import {
  type ModerationKeeper,
  registerModerationKeeper,
  type RevivedCounts,
} from '#src/community/admin/roles/upholding/uphold-moderation.ts';
import { useCommunityChannels } from '#src/community/sync/control/use-community-channels.ts';
import { useChannelSender } from '#src/community/sync/send/use-channel-sender.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'moderationQuestion.title', defaultMessage: 'Keep earlier moderation in force?' },
  description: {
    id: 'moderationQuestion.description',
    defaultMessage: 'This would undo {things}. If you keep them, they continue in your name.',
  },
  messages: {
    id: 'moderationQuestion.messages',
    defaultMessage: '{count, plural, one {# deletion of a message} other {# deletions of messages}}',
  },
  kicks: { id: 'moderationQuestion.kicks', defaultMessage: '{count, plural, one {# kick} other {# kicks}}' },
  timeouts: {
    id: 'moderationQuestion.timeouts',
    defaultMessage: '{count, plural, one {# time-out} other {# time-outs}}',
  },
  keep: { id: 'moderationQuestion.keep', defaultMessage: 'Keep in force' },
  undo: { id: 'moderationQuestion.undo', defaultMessage: 'Undo them too' },
});

type Answer = Awaited<ReturnType<ModerationKeeper['ask']>>;

interface Asked {
  readonly counts: RevivedCounts;
  readonly answer: (answer: Answer) => void;
}

/** Asks whether moderation should stay in force that a change would undo. Closing it cancels the change. */
export function ModerationQuestion() {
  const { formatList, formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const [channel] = useCommunityChannels(community);
  const sender = useChannelSender(community, channel);
  const [asked, setAsked] = useState<Asked>();
  const cancel = useRef<() => void>(undefined);
  const communityId = community?.idHex;
  useEffect(() => {
    if (!communityId || !sender) return undefined;
    const ask = (counts: RevivedCounts) =>
      new Promise<Answer>((resolve) => {
        // The menu in which roles are toggled.
        closeOpenMenu();
        const answer = (choice: Answer) => {
          setAsked(undefined);
          resolve(choice);
        };
        cancel.current = () => answer(undefined);
        setAsked({ counts, answer });
      });
    return registerModerationKeeper(communityId, { ask, sender });
  }, [communityId, sender]);
  // Later changes wait for the answer, so leaving the page counts as one too.
  useEffect(() => () => cancel.current?.(), [communityId]);
  if (!asked) return null;

  const { answer, counts } = asked;
  const kinds = ['messages', 'kicks', 'timeouts'] as const;
  const things = kinds.flatMap((kind) => {
    const count = counts[kind];
    return count > 0 ? formatMessage(MESSAGES[kind], { count }) : [];
  });
  return (
    <AlertDialog open onOpenChange={(open) => !open && answer(undefined)}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <AlertDialogTitle>{formatMessage(MESSAGES.title)}</AlertDialogTitle>
          <AlertDialogDescription>
            {formatMessage(MESSAGES.description, { things: formatList(things) })}
          </AlertDialogDescription>
        </AlertDialogHeader>
        <AlertDialogFooter>
          <AlertDialogCancel>{formatMessage(COMMON_MESSAGES.cancel)}</AlertDialogCancel>
          <Button onClick={() => answer('undo')}>{formatMessage(MESSAGES.undo)}</Button>
          <Button variant="primary" onClick={() => answer('keep')}>
            {formatMessage(MESSAGES.keep)}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}
