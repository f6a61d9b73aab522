import { Gamepad2 } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { FallbackImage } from '#src/media/pictures/fallback-image.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { useSearchFocus } from '../panels/use-search-focus.ts';
import { GAME_LIBRARY, type Game } from './game-library.ts';

const MESSAGES = messageDescriptorMap({
  search: { id: 'webxdcGamePicker.search', defaultMessage: 'Search games' },
  noMatches: { id: 'webxdcGamePicker.noMatches', defaultMessage: 'No games match your search' },
  noGames: { id: 'webxdcGamePicker.noGames', defaultMessage: 'No games found yet' },
});

interface WebxdcGamePickerProps {
  readonly onSelect: (game: Game) => void;
  /** The search is ready for typing. */
  readonly autoFocus?: boolean;
}

/** Lists games to send to a chat. Users start them from the message. */
export function WebxdcGamePicker({ onSelect, autoFocus = false }: WebxdcGamePickerProps) {
  const { formatMessage } = useAppIntl();
  const box = useSearchFocus(autoFocus);
  const [text, setText] = useState('');
  const query = text.trim().toLowerCase();
  const found = GAME_LIBRARY.filter(({ name }) => name.toLowerCase().includes(query));
  return (
    <div ref={box} className="flex h-[min(360px,55dvh)] flex-col">
      <div className="p-2">
        <SearchField value={text} onChange={setText} placeholder={formatMessage(MESSAGES.search)} />
      </div>
      <div className="min-h-0 flex-1 overflow-y-auto overscroll-contain px-2 pb-2">
        {found.length === 0 && (
          <EmptyState icon={<Gamepad2 />}>{formatMessage(query ? MESSAGES.noMatches : MESSAGES.noGames)}</EmptyState>
        )}
        {found.map((game) => (
          <GameRow key={game.id} game={game} onSelect={onSelect} />
        ))}
      </div>
    </div>
  );
}

const GameRow = ({ game, onSelect }: WebxdcGamePickerProps & { readonly game: Game }) => (
  <button
    type="button"
    className="flex w-full items-center gap-3 rounded-md p-2 text-start hover:bg-wash-2"
    onClick={() => onSelect(game)}
  >
    <span className="grid size-10 flex-none place-items-center overflow-hidden rounded-md bg-wash-2">
      <FallbackImage src={game.icon} alt="" className="size-full object-cover" fallback={<Gamepad2 aria-hidden />} />
    </span>
    <span className="min-w-0 flex-1 truncate">{game.name}</span>
  </button>
);
