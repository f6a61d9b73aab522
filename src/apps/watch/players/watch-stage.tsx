import { useState } from 'react';
import { isIos } from '#src/core/config/platform.ts';
import { useMediaPauseCount } from '#src/core/media/media-pause.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { playableOf } from '../watch-links.ts';
import type { WatchItem } from '../watch-state.ts';
import { FilmPlayer } from './film-player.tsx';
import { IosPlayer } from './ios-player.tsx';
import { JoinPlayback } from './join-playback.tsx';
import type { WatchedPlayerProps } from './steer-player.ts';
import { YouTubePlayer } from './youtube-player.tsx';

const UNSUPPORTED = {
  id: 'watchalong.unsupported',
  defaultMessage: "This video can't be played in this version of OSTREL.",
};

interface WatchStageProps extends WatchedPlayerProps {
  /** The current item of `state`. */
  readonly item: WatchItem;
}

/** The current video in the player that supports it on this device. */
export function WatchStage({ item, ...watched }: WatchStageProps) {
  return (
    <div className="relative mx-auto grid aspect-video w-full max-w-[80vh] place-items-center overflow-hidden rounded-lg bg-black text-center text-white">
      <Player item={item} {...watched} />
    </div>
  );
}

function Player({ item, ...watched }: WatchStageProps) {
  const { formatMessage } = useAppIntl();
  const pauses = useMediaPauseCount();
  const [joinedAt, setJoinedAt] = useState(pauses);
  const playable = playableOf(item);
  if (!playable) return <p className="p-4">{formatMessage(UNSUPPORTED)}</p>;
  if (playable.kind === 'youtube' && isIos()) return <IosPlayer ids={playable} state={watched.state} />;
  // All media were paused, on this device only.
  if (joinedAt !== pauses) return <JoinPlayback onJoin={() => setJoinedAt(pauses)} />;
  return playable.kind === 'youtube' ? (
    <YouTubePlayer ids={playable} {...watched} />
  ) : (
    <FilmPlayer url={playable.url} {...watched} />
  );
}
