import { useEffect, useEffectEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { closeOpenMenu } from '#src/shell/gestures/close-open-menu.ts';
import { useQuestion } from '#src/shell/ui/overlays/use-question.tsx';
import {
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
    defaultMessage: 'This change of roles would undo {things}. If you keep them, they continue in your name.',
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
  undo: { id: 'moderationQuestion.undo', defaultMessage: 'Undo' },
});

/** Asks whether moderation should stay in force that a change of roles would undo. */
export function ModerationQuestion() {
  const { formatList, formatMessage } = useAppIntl();
  const { community } = useCommunityPage();
  const [channel] = useCommunityChannels(community);
  const sender = useChannelSender(community, channel);
  const [ask, question] = useQuestion();
  const askToKeep = useEffectEvent((counts: RevivedCounts) => {
    const kinds = ['messages', 'kicks', 'timeouts'] as const;
    const things = kinds.flatMap((kind) =>
      counts[kind] > 0 ? formatMessage(MESSAGES[kind], { count: counts[kind] }) : [],
    );
    // The menu in which roles are toggled.
    closeOpenMenu();
    return ask({
      title: formatMessage(MESSAGES.title),
      description: formatMessage(MESSAGES.description, { things: formatList(things) }),
      confirmLabel: formatMessage(MESSAGES.keep),
      cancelLabel: formatMessage(MESSAGES.undo),
    });
  });
  const communityId = community?.idHex;
  useEffect(() => {
    if (!communityId || !sender) return undefined;
    return registerModerationKeeper(communityId, { ask: (counts) => askToKeep(counts), sender });
  }, [communityId, sender]);
  return question;
}
