import { memo } from 'react';
import { InviteTile } from './invite-tile.tsx';
import { OwnScreenTile } from './own-screen-tile.tsx';
import { PersonTile, type TileView } from './person-tile.tsx';
import type { StageTile } from './plan-tiles.ts';
import { ScreenTile } from './screen-tile.tsx';

export interface StageTileViewProps {
  readonly tile: StageTile;
  readonly isSpeaking: boolean;
  readonly view: TileView;
  readonly focused: boolean;
  readonly onToggleFocus: (key: string) => void;
}

/** Memoized, so that a tile doesn't render again whenever somebody else starts to speak. */
export const StageTileView = memo(function StageTileView(props: StageTileViewProps) {
  const { tile, isSpeaking, view, focused } = props;
  const onToggleFocus = () => props.onToggleFocus(tile.key);
  switch (tile.kind) {
    case 'own screen':
      return <OwnScreenTile {...{ focused, onToggleFocus }} />;
    case 'screen':
      return <ScreenTile participant={tile.participant} screen={tile.track} {...{ focused, onToggleFocus }} />;
    case 'invite':
      return <InviteTile participant={tile.participant} owner={tile.owner} />;
    case 'camera':
    case 'avatar':
      return (
        <PersonTile
          participant={tile.participant}
          camera={tile.kind === 'camera' ? tile.track : undefined}
          {...{ isSpeaking, view, focused, onToggleFocus }}
        />
      );
  }
});
