import { Play, Video } from 'lucide-react';
import { useState } from 'react';
import { deviceMs } from '#src/core/clock.ts';
import { isNativeYouTubeAvailable, openYouTubeNative } from '#src/core/native/ios-youtube.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { openYouTubePage } from '#src/chat/render/link-cards/open-youtube-page.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import type { YouTubeIds } from '../watch-links.ts';
import type { WatchState } from '../watch-state.ts';
import { playbackAt } from './steer-player.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'watchalong.iosPlayerTitle', defaultMessage: "YouTube opens in OSTREL's video player" },
  body: { id: 'watchalong.iosPlayerBody', defaultMessage: 'It starts at the shared watch position.' },
  open: { id: 'watchalong.openPlayer', defaultMessage: 'Open player' },
  openOutside: { id: 'watchalong.openOnYouTube', defaultMessage: 'Open on YouTube instead' },
});

interface IosPlayerProps {
  readonly ids: YouTubeIds;
  readonly state: WatchState;
}

/** The web view of the iOS app can't play it, so the native part does. */
export function IosPlayer({ ids: { playlistId, videoId }, state }: IosPlayerProps) {
  const { formatMessage } = useAppIntl();
  const [hasFailed, setFailed] = useState(false);
  const ids = { videoId, playlistId };
  const open = async () => {
    const { playing, time } = playbackAt(state, deviceMs());
    setFailed(false);
    if (!isNativeYouTubeAvailable()) openYouTubePage({ ...ids, startSeconds: time });
    else if (!(await openYouTubeNative({ ...ids, startSeconds: time, autoplay: playing }))) setFailed(true);
  };
  return (
    <div className="grid justify-items-center gap-2 p-4">
      <Video aria-hidden />
      <p className="font-semibold">{formatMessage(MESSAGES.title)}</p>
      <p className="text-sm">{formatMessage(MESSAGES.body)}</p>
      <Button icon={<Play />} onClick={() => void open()}>
        {formatMessage(MESSAGES.open)}
      </Button>
      {hasFailed && (
        <button type="button" className="text-sm underline touch:min-h-11" onClick={() => openYouTubePage(ids)}>
          {formatMessage(MESSAGES.openOutside)}
        </button>
      )}
    </div>
  );
}
