// Computes the place of each tile. All tiles keep the same parent element, so that no video restarts when the user
// focuses one.
import { tileGridLayout } from '../layout/tile-grid-layout.ts';
import { isVideoTile, type StageTile } from './plan-tiles.ts';

export const GAP = 8;
export const STRIP = { width: 160, height: 90 };
/** In a call of two, the user's own tile lies over the other person's. */
const SELF = { share: 0.25, min: 96, max: 176, inset: 20 };

export interface TilePlace {
  readonly left: number;
  readonly top: number;
  readonly width: number;
  readonly height: number;
  readonly role: 'main' | 'self' | 'strip' | 'grid';
  /** Whether the video is shown uncropped. */
  readonly isWhole?: boolean;
}

/** Heights of the header and the controls that appear over the tiles. A grid of tiles leaves this room free. */
const OVERLAY = { top: 56, bottom: 72 };
/** If a tile is wider than its video by more than this factor, filling it would crop the faces. */
const WIDEST_FILL = 2.2;

export interface TileArea {
  readonly width: number;
  readonly height: number;
}

export interface StageLayout {
  readonly places: ReadonlyMap<string, TilePlace>;
  /** Can exceed the area's width: a long strip below the focused tile scrolls. */
  readonly width: number;
}

interface StageFocus {
  readonly focusedKey: string | undefined;
  readonly peopleCount: number;
  /** Whether the header and the controls lie over the tiles. */
  readonly hasOverlay?: boolean;
}

export function placeTiles(
  tiles: readonly StageTile[],
  area: TileArea,
  { focusedKey, peopleCount, hasOverlay = false }: StageFocus,
): StageLayout {
  if (tiles.some(({ key }) => key === focusedKey)) return placeFocused(tiles, area, focusedKey);
  const isPair =
    peopleCount === 2 && tiles.length <= 2 && !tiles.some(({ kind }) => kind === 'screen' || kind === 'own screen');
  return (isPair && placePair(tiles, area)) || placeGrid(tiles, area, hasOverlay ? OVERLAY : { top: 0, bottom: 0 });
}

function placeFocused(tiles: readonly StageTile[], area: TileArea, focusedKey: string | undefined): StageLayout {
  const others = tiles.filter(({ key }) => key !== focusedKey);
  // On a low stage, the focused tile gets all the room.
  const hasStrip = others.length > 0 && area.height >= 2 * STRIP.height + GAP;
  const mainHeight = hasStrip ? area.height - STRIP.height - GAP : area.height;
  const places = new Map<string, TilePlace>();
  if (hasStrip) {
    others.forEach(({ key }, index) =>
      places.set(key, { left: index * (STRIP.width + GAP), top: mainHeight + GAP, ...STRIP, role: 'strip' }),
    );
  }
  places.set(focusedKey ?? '', { left: 0, top: 0, width: area.width, height: mainHeight, role: 'main', isWhole: true });
  return { places, width: Math.max(area.width, hasStrip ? others.length * (STRIP.width + GAP) - GAP : 0) };
}

function placePair(tiles: readonly StageTile[], { width, height }: TileArea): StageLayout | undefined {
  const isOwn = (tile: StageTile) => 'participant' in tile && tile.participant.isLocal;
  const other = tiles.find((tile) => !isOwn(tile));
  if (!other) return undefined;
  const isWhole = width > WIDEST_FILL * height;
  const places = new Map<string, TilePlace>([[other.key, { left: 0, top: 0, width, height, role: 'main', isWhole }]]);
  const own = tiles.find((tile) => isOwn(tile) && isVideoTile(tile));
  if (own) {
    const selfWidth = Math.min(SELF.max, Math.max(SELF.min, width * SELF.share));
    const selfHeight = (selfWidth * 9) / 16;
    places.set(own.key, {
      left: width - selfWidth - SELF.inset,
      top: height - selfHeight - SELF.inset,
      width: selfWidth,
      height: selfHeight,
      role: 'self',
    });
  }
  return { places, width };
}

function placeGrid(tiles: readonly StageTile[], { width, height }: TileArea, free: typeof OVERLAY): StageLayout {
  const { cols, tileW, tileH } = tileGridLayout(tiles.length, width, height - free.top - free.bottom, GAP);
  const rows = Math.ceil(tiles.length / cols);
  const top = (height + free.top - free.bottom - rows * tileH - (rows - 1) * GAP) / 2;
  const places = new Map<string, TilePlace>();
  tiles.forEach(({ key }, index) => {
    const row = Math.floor(index / cols);
    const inRow = row === rows - 1 ? tiles.length - row * cols : cols;
    const left = (width - inRow * tileW - (inRow - 1) * GAP) / 2;
    places.set(key, {
      left: left + (index % cols) * (tileW + GAP),
      top: top + row * (tileH + GAP),
      width: tileW,
      height: tileH,
      role: 'grid',
    });
  });
  return { places, width };
}
