import { EyeOff, Maximize, Minimize } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { RecordingIndicator } from '../recorder/recording-indicator.tsx';
import { type CallStatusProps, CallStatusText } from './call-status.tsx';

const MESSAGES = messageDescriptorMap({
  showAll: { id: 'callStage.showAll', defaultMessage: 'Show all' },
  inCall: { id: 'callStage.inCall', defaultMessage: '{count} in call' },
  theater: { id: 'callStage.theater', defaultMessage: 'Theater mode' },
  exitTheater: { id: 'callStage.exitTheater', defaultMessage: 'Exit theater mode' },
  hideVideo: { id: 'callStage.hideVideo', defaultMessage: 'Hide video' },
});

export interface StageHeaderProps {
  readonly status: CallStatusProps;
  readonly peopleCount: number;
  /** Set while one tile is focused. */
  readonly onShowAll: (() => void) | undefined;
  readonly isTheater: boolean;
  readonly onToggleTheater: () => void;
  /** Missing in the theater. */
  readonly onHideVideo?: () => void;
}

export function StageHeader(props: StageHeaderProps) {
  const { status, peopleCount, onShowAll, isTheater, onToggleTheater, onHideVideo } = props;
  const { formatMessage } = useAppIntl();
  return (
    <div
      className={cn(
        'flex items-center justify-end gap-2 text-sm text-muted-foreground',
        // Over a video it needs a background.
        isTheater && 'rounded-lg border border-line bg-popover py-0.5 ps-3 pe-0.5 shadow-lg',
      )}
    >
      <RecordingIndicator />
      <span className="truncate">
        <CallStatusText {...status} />
      </span>
      {onShowAll && (
        <Button size="small" onClick={onShowAll}>
          {formatMessage(MESSAGES.showAll)}
        </Button>
      )}
      {peopleCount > 2 && (
        <span className="num truncate">{formatMessage(MESSAGES.inCall, { count: peopleCount })}</span>
      )}
      <IconButton label={formatMessage(isTheater ? MESSAGES.exitTheater : MESSAGES.theater)} onClick={onToggleTheater}>
        {isTheater ? <Minimize /> : <Maximize />}
      </IconButton>
      {onHideVideo && (
        <IconButton label={formatMessage(MESSAGES.hideVideo)} data-control="video" onClick={onHideVideo}>
          <EyeOff />
        </IconButton>
      )}
    </div>
  );
}
