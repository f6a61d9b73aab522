import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { usePause } from '#src/community/sync/send/use-pause.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { Notice } from './posting-notice.tsx';

const FOR_MANAGERS = messageDescriptorMap({
  paused: {
    id: 'communityPauseBanner.paused',
    defaultMessage: 'This community is paused. New messages are on hold.',
  },
  pausedUntil: {
    id: 'communityPauseBanner.pausedUntil',
    defaultMessage: 'This community is paused. New messages are on hold until {until}.',
  },
});
const FOR_MEMBERS = messageDescriptorMap({
  paused: {
    id: 'communityPauseBanner.pausedAskMod',
    defaultMessage: 'This community is paused. New messages are on hold. A moderator can resume it.',
  },
  pausedUntil: {
    id: 'communityPauseBanner.pausedUntilAskMod',
    defaultMessage: 'This community is paused. New messages are on hold until {until}. A moderator can resume it.',
  },
});
const RESUME = { id: 'communityPauseBanner.resume', defaultMessage: 'Resume' };

const UNTIL = { month: 'short', day: 'numeric', hour: '2-digit', minute: '2-digit' } as const;

/** Shown while the community is paused. */
export function PauseNotice() {
  const { formatMessage, locale } = useAppIntl();
  const { can, community, pause } = useCommunityPage();
  const { clearPause } = usePause(community);
  if (!pause) return null;
  const texts = can.manageChannels ? FOR_MANAGERS : FOR_MEMBERS;
  const until = pause.until === undefined ? '' : new Date(pause.until * 1000).toLocaleString(locale, UNTIL);
  return (
    <Notice
      action={
        can.manageChannels && (
          <Button busy={clearPause.isPending} onClick={() => clearPause.mutate()}>
            {formatMessage(RESUME)}
          </Button>
        )
      }
    >
      {until ? formatMessage(texts.pausedUntil, { until }) : formatMessage(texts.paused)}
    </Notice>
  );
}
