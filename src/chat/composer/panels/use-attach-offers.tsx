import { Clapperboard, Gamepad2, ListChecks, SquareSlash } from 'lucide-react';
import { useContext } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { AppsContext } from '#src/chat/timeline/room/apps-context.ts';
import { useChatScope } from '#src/chat/timeline/room/chat-scope.ts';
import { useIsCoarsePointer } from '#src/shell/gestures/use-media-query.ts';
import { AskedPart } from '#src/shell/ui/parts/asked-part.tsx';
import { useBotFlags } from '../bots/use-bot-flags.ts';
import { GAME_LIBRARY, type Game } from '../games/game-library.ts';
import type { ChatWriting } from '../types.ts';
import type { AttachOffers } from './attach-button.tsx';
import { WebxdcGamePicker } from './lazy-game-picker.ts';

const MESSAGES = messageDescriptorMap({
  poll: { id: 'chatComposer.poll', defaultMessage: 'Poll' },
  removePoll: { id: 'chatComposer.removePoll', defaultMessage: 'Remove poll' },
  addGame: { id: 'chatComposer.addGame', defaultMessage: 'Add game' },
  watchTogether: { id: 'chatComposer.watchTogether', defaultMessage: 'Watch together' },
  commands: { id: 'chatComposer.commands', defaultMessage: 'Commands' },
});

export interface AttachOffersOptions extends Pick<ChatWriting, 'bots' | 'offers'> {
  readonly isPoll: boolean;
  /** Undefined if polls can't be created here. */
  readonly onTogglePoll: (() => void) | undefined;
  /** Nothing has been written or attached yet. */
  readonly isEmpty: boolean;
  readonly onOpenCommands: () => void;
  readonly onOpenGames: () => void;
}

/** Combines what the chat offers beside files with what every composer can do. */
export function useAttachOffers(
  { bots, offers, ...options }: AttachOffersOptions,
  onPickGame: (game: Game) => void,
): AttachOffers {
  const { formatMessage } = useAppIntl();
  const { entries } = useBotFlags(bots?.pubkeys, bots?.relays);
  const isTouch = useIsCoarsePointer();
  const apps = useContext(AppsContext);
  const scope = useChatScope();
  const { isEmpty, isPoll, onOpenCommands, onOpenGames, onTogglePoll } = options;
  const poll = onTogglePoll && {
    id: 'poll',
    label: formatMessage(isPoll ? MESSAGES.removePoll : MESSAGES.poll),
    icon: <ListChecks />,
    active: isPoll,
    onSelect: onTogglePoll,
  };
  const game = {
    id: 'game',
    label: formatMessage(MESSAGES.addGame),
    icon: <Gamepad2 />,
    onSelect: onOpenGames,
  };
  const watching = apps &&
    scope && {
      id: 'watch',
      label: formatMessage(MESSAGES.watchTogether),
      icon: <Clapperboard />,
      onSelect: () => apps.launchApp(scope, { type: 'youtube' }),
    };
  const hasGames = GAME_LIBRARY.length > 0;
  const commands = entries.length > 0 && {
    id: 'commands',
    label: formatMessage(MESSAGES.commands),
    icon: <SquareSlash />,
    disabled: !isEmpty,
    onSelect: onOpenCommands,
  };
  return {
    ...offers,
    actions: [...(poll ? [poll] : []), ...(hasGames && !isTouch ? [game] : []), ...(offers?.actions ?? [])],
    apps: [...(watching ? [watching] : []), ...(offers?.apps ?? []), ...(commands ? [commands] : [])],
    // With a mouse, games open in the panel below the text box.
    gamePicker:
      hasGames && isTouch
        ? (onPicked) => (
            <AskedPart>
              <WebxdcGamePicker
                onSelect={(picked) => {
                  onPicked();
                  onPickGame(picked);
                }}
              />
            </AskedPart>
          )
        : undefined,
  };
}
