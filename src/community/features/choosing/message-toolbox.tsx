import { FolderInput, FolderPlus, Hash, ListChecks, Waypoints } from 'lucide-react';
import { useEffect, useEffectEvent, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { ChoosingGestures } from '#src/chat/timeline/list/selection/choosing-gestures.ts';
import type { MessageAction } from '#src/chat/timeline/message/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { type ChosenMessages, type MessageTools, NO_MESSAGE_TOOLS } from '#src/community/view/message-tools.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';
import { shownMessages } from '#src/community/view/shown-messages.ts';
import { useBackCloses } from '#src/community/view/use-back-closes.ts';
import { DIALOG_TEXTS } from '../dialogs/dialog-texts.ts';
import { TOPIC_TEXTS } from '../topics/topic-messages.ts';
import { isChannelMessage, messageChannelId } from '../topics/topic-moves.ts';
import { useTopicMoves } from '../topics/use-topic-moves.ts';

const MESSAGES = messageDescriptorMap({
  selectMessages: { id: 'topics.selectMessages', defaultMessage: 'Select messages' },
  selectMessage: { id: 'topics.selectMessage', defaultMessage: 'Select message' },
  path: { id: 'topics.path', defaultMessage: 'Topic path…' },
  move: { id: 'topics.move', defaultMessage: 'Move to topic…' },
});

export interface MessageToolboxProps {
  readonly onChange: (tools: MessageTools) => void;
}

/** Provides the page's additions to message menus, and the selection of messages. */
export function MessageToolbox({ onChange }: MessageToolboxProps) {
  const { change, tools } = useTools();
  const { choose, chosen, selection } = tools;
  const notify = useEffectEvent(onChange);
  useEffect(() => notify(tools), [tools]);
  const isChoosing = chosen !== undefined;
  const end = () => choose?.(undefined);
  useBackCloses(end, isChoosing);
  const endByKey = useEffectEvent((event: KeyboardEvent) => {
    // An open dialog or menu handles the key itself.
    if (event.key === 'Escape' && !event.defaultPrevented) end();
  });
  useEffect(() => {
    if (!isChoosing) return undefined;
    document.addEventListener('keydown', endByKey);
    return () => document.removeEventListener('keydown', endByKey);
  }, [isChoosing]);
  return isChoosing && <ChoosingGestures selected={selection.selected} onChange={change} />;
}

/** `change` replaces the selected messages. */
function useTools(): { readonly tools: MessageTools; readonly change: (ids: ReadonlySet<string>) => void } {
  const { formatMessage } = useAppIntl();
  const { channel, channels, community, me, view } = useCommunityPage();
  const route = parseRoutePath(useLocation().pathname);
  const { allowed } = useTopicMoves(community, channels);
  const open = useOpenPageDialog();
  const topicActions = useTopicActions();
  // Opening another channel or page ends the selection.
  const dialogId = route?.kind === 'tavrine' ? route.dialogId : undefined;
  const place = view === 'channel' ? channel?.idHex : (dialogId ?? view);
  const [choice, setChoice] = useState<{ readonly place: typeof place; readonly chosen: ChosenMessages }>();
  if (choice && choice.place !== place) setChoice(undefined);
  const chosen = choice?.chosen;
  const choose = (next: ChosenMessages | undefined) => setChoice(next && { place, chosen: next });
  const change = (ids: ReadonlySet<string>) => {
    const shown = shownMessages();
    const messages = [...ids].flatMap((id) => chosen?.get(id) ?? shown.get(id) ?? []);
    choose(new Map(messages.map((message) => [message.id, message])));
  };

  const actionsFor = (message: TimelineMessage): readonly MessageAction[] => {
    if (!isChannelMessage(message)) return [];
    const select: MessageAction = {
      id: 'ostrel-select-messages',
      label: formatMessage(MESSAGES.selectMessages),
      icon: ListChecks,
      onSelect: () => choose(new Map([[message.id, message]])),
    };
    const tag: MessageAction = {
      id: 'ostrel-message-tags',
      label: formatMessage(DIALOG_TEXTS.tagMessage),
      icon: Hash,
      onSelect: () => open({ kind: 'messageTags', message }),
    };
    const mayTag = me !== undefined && (message.pubkey === me || allowed);
    return [...(me ? [select] : []), ...(mayTag ? [tag] : []), ...topicActions(message)];
  };
  const selection = chosen
    ? { active: true, selected: new Set(chosen.keys()), label: formatMessage(MESSAGES.selectMessage) }
    : NO_MESSAGE_TOOLS.selection;
  return { tools: { actionsFor, selection, chosen, choose }, change };
}

function useTopicActions(): (message: TimelineMessage) => readonly MessageAction[] {
  const { formatMessage } = useAppIntl();
  const { channels, community } = useCommunityPage();
  const { allowed, isOpenTopic } = useTopicMoves(community, channels);
  const open = useOpenPageDialog();
  return (message) => {
    const path: MessageAction = {
      id: 'ostrel-topic-path',
      label: formatMessage(MESSAGES.path),
      icon: Waypoints,
      onSelect: () => open({ kind: 'messageTopics', message }),
    };
    if (!allowed) return [path];
    const place = (operation: 'set' | 'add') => ({
      disabled: !isOpenTopic(messageChannelId(message)),
      onSelect: () => open({ kind: 'placeMessages', operation, messages: [message] }),
    });
    const { addTopics } = TOPIC_TEXTS;
    return [
      { id: 'ostrel-add-topics', label: formatMessage(addTopics), icon: FolderPlus, ...place('add') },
      path,
      {
        id: 'ostrel-move-topic',
        label: formatMessage(MESSAGES.move),
        icon: FolderInput,
        groupStart: true,
        ...place('set'),
      },
    ];
  };
}
