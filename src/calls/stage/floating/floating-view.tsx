import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { MediaIdentity } from '../../types.ts';
import { RecordingIndicator } from '../../recorder/recording-indicator.tsx';
import { CallControlsBar } from '../call-controls-bar.tsx';
import { CONNECTING } from '../call-status.tsx';
import { ReactionsOverlay } from '../reactions/reactions-overlay.tsx';
import { shareKeysOf, speakingKeyOf, type StageTile } from '../tiles/plan-tiles.ts';
import { StageTileView } from '../tiles/stage-tile-view.tsx';
import { isSpeaking } from '../tiles/tile-area.tsx';
import { ScreenShareSwitcher } from './screen-share-switcher.tsx';
import { useFloatingTileKey } from './use-floating-tile-key.ts';

export interface FloatingViewProps {
  readonly tiles: readonly StageTile[];
  readonly speaking: readonly MediaIdentity[];
  readonly focusedKey: string | undefined;
  /** The screen share that was viewed last. */
  readonly shareKey: string | undefined;
  readonly onSelectShare: (key: string) => void;
  readonly onToggleFocus: (key: string) => void;
  readonly hasControls: boolean;
}

/** The content of the small call window: a shared screen, or whoever speaks. */
export function FloatingView(props: FloatingViewProps) {
  const { tiles, speaking, focusedKey, shareKey, onSelectShare, onToggleFocus, hasControls } = props;
  const { formatMessage } = useAppIntl();
  const shares = shareKeysOf(tiles).toSorted();
  const screenShareKey = shares.find((key) => key === shareKey) ?? shares[0];
  // Users who speak don't want to see themselves.
  const others = tiles.filter((tile) => !('participant' in tile && tile.participant.isLocal));
  const seen = others.length > 0 ? others : tiles;
  const shownKey = useFloatingTileKey({
    focusKey: focusedKey,
    screenShareKey,
    speakingKey: speakingKeyOf(seen, speaking),
    fallbackKey: (seen.find(({ kind }) => kind === 'camera') ?? seen[0])?.key,
  });
  const tile = tiles.find(({ key }) => key === shownKey) ?? seen[0];
  const index = shares.indexOf(screenShareKey ?? '');
  const step = (by: number) => {
    const next = shares[(index + by + shares.length) % shares.length];
    if (next) onSelectShare(next);
  };
  return (
    <div className="flex flex-col">
      <div className="relative aspect-video overflow-hidden bg-card">
        {tile ? (
          <StageTileView
            key={tile.key}
            tile={tile}
            isSpeaking={isSpeaking(tile, speaking)}
            view="whole"
            focused={tile.key === focusedKey}
            onToggleFocus={onToggleFocus}
          />
        ) : (
          <p role="status" className="grid size-full place-items-center text-sm text-muted-foreground">
            {formatMessage(CONNECTING)}
          </p>
        )}
        {tile?.key === screenShareKey && shares.length > 1 && (
          <ScreenShareSwitcher
            participant={tile && 'participant' in tile ? tile.participant : undefined}
            index={index}
            total={shares.length}
            onStep={step}
          />
        )}
        <RecordingIndicator className="absolute! inset-x-0 top-2 mx-auto w-fit bg-popover!" />
        <ReactionsOverlay />
      </div>
      {hasControls && (
        <div className="py-1.5">
          <CallControlsBar />
        </div>
      )}
    </div>
  );
}
