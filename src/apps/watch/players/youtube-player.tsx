import { useState } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDelayedFlag } from '#src/shell/gestures/use-delayed-flag.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import type { YouTubeIds } from '../watch-links.ts';
import { playbackAt, type WatchedPlayerProps } from './steer-player.ts';
import { useSteering } from './use-steering.ts';
import { playerAddress, steeredFrame } from './youtube-frame.ts';

const MESSAGES = messageDescriptorMap({
  loading: { id: 'watchalong.loadingPlayer', defaultMessage: 'Loading player…' },
  title: { id: 'watchalong.youtubePlayer', defaultMessage: 'YouTube player' },
});

const PATIENCE_MS = 20_000;

interface YouTubePlayerProps extends WatchedPlayerProps {
  readonly ids: YouTubeIds;
}

export function YouTubePlayer(props: YouTubePlayerProps) {
  const [attempt, setAttempt] = useState(0);
  return <Frame key={attempt} {...props} onRetry={() => setAttempt(attempt + 1)} />;
}

function Frame({ ids, onRetry, ...watched }: YouTubePlayerProps & { readonly onRetry: () => void }) {
  const { formatMessage } = useAppIntl();
  // A new address would reload the player.
  const [address] = useState(() => playerAddress(ids, playbackAt(watched.state, deviceMs())));
  const [frame, setFrame] = useState<HTMLIFrameElement | null>(null);
  const [isReady, setReady] = useState(false);
  const isMissing = useDelayedFlag(!isReady, PATIENCE_MS);
  useSteering(frame, {
    ...watched,
    steer: steeredFrame,
    onReady: () => setReady(true),
    onPlayback: ({ playing, time }) => watched.onPlayback({ playing, time }),
  });
  return (
    <>
      <iframe
        ref={setFrame}
        src={address}
        title={formatMessage(MESSAGES.title)}
        referrerPolicy="strict-origin-when-cross-origin"
        allow="autoplay; encrypted-media; fullscreen; picture-in-picture"
        sandbox="allow-scripts allow-same-origin allow-popups allow-presentation"
        className="absolute inset-0 size-full"
      />
      {!isReady && (
        <div
          role="status"
          className="absolute inset-0 grid place-content-center justify-items-center gap-3 bg-black p-4"
        >
          {formatMessage(isMissing ? COMMON_MESSAGES.notLoaded : MESSAGES.loading)}
          {isMissing && <Button onClick={onRetry}>{formatMessage(COMMON_MESSAGES.tryAgain)}</Button>}
        </div>
      )}
    </>
  );
}
