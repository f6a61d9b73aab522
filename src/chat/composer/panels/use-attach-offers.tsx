import { ListChecks, SquareSlash } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useBotFlags } from '../bots/use-bot-flags.ts';
import type { ChatWriting } from '../types.ts';
import type { AttachOffers } from './attach-button.tsx';

const MESSAGES = messageDescriptorMap({
  poll: { id: 'chatComposer.poll', defaultMessage: 'Poll' },
  removePoll: { id: 'chatComposer.removePoll', defaultMessage: 'Remove poll' },
  commands: { id: 'chatComposer.commands', defaultMessage: 'Commands' },
});

export interface AttachOffersOptions extends Pick<ChatWriting, 'bots' | 'offers'> {
  readonly isPoll: boolean;
  /** Missing where nobody can ask a poll. */
  readonly onTogglePoll: (() => void) | undefined;
  /** Nothing has been written or added yet. */
  readonly isEmpty: boolean;
  readonly onOpenCommands: () => void;
}

/** What the chat offers beside files, with what every composer can do. */
export function useAttachOffers({ bots, offers, ...options }: AttachOffersOptions): AttachOffers {
  const { formatMessage } = useAppIntl();
  const { entries } = useBotFlags(bots?.pubkeys, bots?.relays);
  const { isEmpty, isPoll, onOpenCommands, onTogglePoll } = options;
  const poll = onTogglePoll && {
    id: 'poll',
    label: formatMessage(isPoll ? MESSAGES.removePoll : MESSAGES.poll),
    icon: <ListChecks />,
    active: isPoll,
    onSelect: onTogglePoll,
  };
  const commands = entries.length > 0 && {
    id: 'commands',
    label: formatMessage(MESSAGES.commands),
    icon: <SquareSlash />,
    disabled: !isEmpty,
    onSelect: onOpenCommands,
  };
  return {
    ...offers,
    actions: [...(poll ? [poll] : []), ...(offers?.actions ?? [])],
    apps: [...(offers?.apps ?? []), ...(commands ? [commands] : [])],
  };
}
