import { FolderInput, FolderPlus } from 'lucide-react';
import { useState } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useMessageTools } from '#src/community/view/message-tools.ts';
import { shownMessages } from '#src/community/view/shown-messages.ts';
import { TopicChoice } from './topic-choice.tsx';
import { TOPIC_TEXTS } from './topic-messages.ts';
import { type MoveOperation, withReplies } from './topic-moves.ts';
import { useTopicMoves } from './use-topic-moves.ts';
import { useTopics } from './use-topics.ts';

const MESSAGES = messageDescriptorMap({
  explanation: {
    id: 'topics.moveExplanation',
    defaultMessage: 'The topic changes; authors, original message IDs and links stay the same.',
  },
  includeReplies: { id: 'topics.includeReplies', defaultMessage: 'Include loaded replies' },
  moved: { id: 'topics.moved', defaultMessage: 'Message topics updated' },
});

export interface PlaceMessagesDialogProps {
  readonly messages: readonly TimelineMessage[];
  readonly operation: MoveOperation;
  readonly onClose: () => void;
}

/** Moves messages to other topics, or adds them there. */
export function PlaceMessagesDialog({ messages, onClose, operation }: PlaceMessagesDialogProps) {
  const { formatMessage } = useAppIntl();
  const { channels, community } = useCommunityPage();
  const { isOpenTopic, move } = useTopicMoves(community, channels);
  const { choose } = useMessageTools();
  const { places } = useTopics();
  const { error, isRunning, run } = useRun(formatMessage(TOPIC_TEXTS.moveFailed));
  const [known] = useState(() => [...shownMessages().values()]);
  const [takesReplies, setTakesReplies] = useState(true);
  const [chosen, setChosen] = useState<readonly ChannelId[]>([]);
  const all = takesReplies ? withReplies(messages, known) : messages;
  const title = formatMessage(operation === 'add' ? TOPIC_TEXTS.addTopics : TOPIC_TEXTS.moveTitle);
  const submit = async () => {
    const failure = await run(() => move(all, chosen, operation));
    if (failure !== undefined) return;
    toast({ title: formatMessage(MESSAGES.moved) });
    choose?.(undefined);
    onClose();
  };
  return (
    <Dialog open onOpenChange={(open) => !open && !isRunning && onClose()}>
      <ChromeDialogContent title={title}>
        <ChromeDialogHeader
          icon={operation === 'add' ? <FolderPlus /> : <FolderInput />}
          title={title}
          description={formatMessage(MESSAGES.explanation)}
        />
        <div className="grid grid-cols-1 gap-3">
          <blockquote className="line-clamp-2 border-s-2 ps-3 text-sm wrap-anywhere text-muted-foreground">
            {messages[0]?.content}
          </blockquote>
          <TopicChoice
            topics={places.filter(({ id }) => isOpenTopic(id))}
            chosen={chosen}
            disabled={isRunning}
            onChange={setChosen}
          />
          <label className="flex items-center gap-2.5 text-sm touch:min-h-11">
            <Checkbox
              checked={takesReplies}
              disabled={isRunning}
              onCheckedChange={(isOn) => setTakesReplies(isOn === true)}
            />
            {`${formatMessage(MESSAGES.includeReplies)} (${all.length})`}
          </label>
          {error && <ErrorLine>{error}</ErrorLine>}
        </div>
        <ChromeDialogFooter>
          <Button variant="ghost" disabled={isRunning} onClick={onClose}>
            {formatMessage(COMMON_MESSAGES.cancel)}
          </Button>
          <Button variant="primary" busy={isRunning} disabled={chosen.length === 0} onClick={() => void submit()}>
            {isRunning ? formatMessage(COMMON_MESSAGES.saving) : title}
          </Button>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}
