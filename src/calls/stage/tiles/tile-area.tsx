import type { MediaIdentity } from '../../types.ts';
import { useElementSize } from '#src/shell/gestures/use-element-size.ts';
import { placeTiles, type TilePlace } from './place-tiles.ts';
import type { TileView } from './person-tile.tsx';
import type { StageTile } from './plan-tiles.ts';
import { StageTileView } from './stage-tile-view.tsx';

export interface TileAreaProps {
  readonly tiles: readonly StageTile[];
  readonly peopleCount: number;
  readonly speaking: readonly MediaIdentity[];
  readonly focusedKey: string | undefined;
  readonly onToggleFocus: (key: string) => void;
  /** Whether the header and the controls lie over the tiles. */
  readonly hasOverlay: boolean;
}

/**
 * The tiles of a call: all in a grid, the focused one above the others, or, in a call of two, the other person's tile.
 */
export function TileArea({ tiles, speaking, onToggleFocus, ...focus }: TileAreaProps) {
  const [ref, area] = useElementSize();
  const { places, width } = placeTiles(tiles, area, focus);
  return (
    <div ref={ref} className="min-h-0 min-w-0 flex-1 overflow-x-auto overflow-y-hidden">
      <div className="relative" style={{ width, height: area.height }}>
        {tiles.map((tile) => {
          const place = places.get(tile.key);
          const focused = tile.key === focus.focusedKey;
          return (
            place && (
              <div key={tile.key} className={PLACES[place.role]} style={styleOf(place)}>
                <StageTileView
                  tile={tile}
                  isSpeaking={isSpeaking(tile, speaking)}
                  view={place.isWhole ? 'whole' : VIEWS[place.role]}
                  focused={focused}
                  onToggleFocus={onToggleFocus}
                />
              </div>
            )
          );
        })}
      </div>
    </div>
  );
}

const PLACES: Readonly<Record<TilePlace['role'], string>> = {
  // Stays in place while the strip below scrolls.
  main: 'sticky left-0',
  // On narrow screens it would otherwise lie below the controls.
  self: 'absolute z-1 rounded-lg shadow-[0_0_0_2px_hsl(var(--card)),0_0.25rem_1rem_hsl(0_0%_0%/0.4)] transition-transform max-md:translate-y-[calc(-1*var(--controls-room,0px))] *:[--controls-room:0px] *:[--header-room:0px]',
  strip: 'absolute *:[--controls-room:0px] *:[--header-room:0px]',
  grid: 'absolute *:[--controls-room:0px] *:[--header-room:0px]',
};

const VIEWS: Readonly<Record<TilePlace['role'], TileView>> = {
  main: 'large',
  self: 'self',
  strip: 'small',
  grid: 'small',
};

const styleOf = ({ role, left, top, width, height }: TilePlace) =>
  role === 'main' ? { width, height } : { left, top, width, height };

export const isSpeaking = (tile: StageTile, speaking: readonly MediaIdentity[]): boolean =>
  (tile.kind === 'camera' || tile.kind === 'avatar') && speaking.includes(tile.participant.identity);
