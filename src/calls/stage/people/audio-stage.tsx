import { Maximize, Minimize, Video } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { RecordingIndicator } from '../../recorder/recording-indicator.tsx';
import type { RoomParticipant } from '../../rooms/room-state.ts';
import type { MediaIdentity } from '../../types.ts';
import { CallControlsBar } from '../call-controls-bar.tsx';
import { type CallStatusProps, CallStatusText } from '../call-status.tsx';
import { audioAvatarSize } from '../layout/audio-avatar-size.ts';
import { ReactionsOverlay } from '../reactions/reactions-overlay.tsx';
import { AUDIO_AVATAR_SIZES, AudioStageParticipant, PendingPeerPerson } from './audio-stage-person.tsx';
import { AvatarBackdrop } from './call-avatar.tsx';

const MESSAGES = messageDescriptorMap({
  call: { id: 'callStage.call', defaultMessage: 'Call' },
  showVideo: { id: 'callStage.showVideo', defaultMessage: 'Show video' },
  fullScreen: { id: 'callStage.fullScreen', defaultMessage: 'Full screen' },
  exitFullScreen: { id: 'callStage.exitFullScreen', defaultMessage: 'Exit full screen' },
});

export interface AudioStageProps {
  /** Above a conversation, or over the whole window. */
  readonly variant: 'docked' | 'theater';
  readonly people: readonly RoomParticipant[];
  /** How many more people there are than shown. */
  readonly overflow: number;
  /** Who is being called. */
  readonly pending: Pubkey | undefined;
  /** Whose blurred avatar is the background. */
  readonly backdrop: Pubkey | undefined;
  readonly speaking: readonly MediaIdentity[];
  readonly status: CallStatusProps;
  readonly hasVideo: boolean;
  readonly onShowVideo: () => void;
  readonly onToggleTheater: () => void;
  readonly exiting: boolean;
  readonly wide: boolean;
}

/** The avatars of everybody in a call, without video. */
export function AudioStage(props: AudioStageProps) {
  const { variant, people, overflow, pending, backdrop, speaking, status, hasVideo, exiting, wide } = props;
  const { formatMessage } = useAppIntl();
  const isTheater = variant === 'theater';
  const size = audioAvatarSize(people.length + (pending ? 1 : 0), isTheater, wide);
  return (
    <div
      {...(!isTheater && { role: 'region', 'aria-label': formatMessage(MESSAGES.call) })}
      className={cn(
        'relative flex flex-col items-center overflow-hidden',
        isTheater
          ? 'size-full pt-[env(safe-area-inset-top)] pb-[env(safe-area-inset-bottom)]'
          : 'gap-3 border-b border-line bg-card px-3 pt-4 pb-3',
        // On phones, a full row of avatars would reach below the button in the corner.
        !isTheater && people.length > 3 && 'max-sm:pt-13',
        !isTheater && (exiting ? 'animate-[ostrel-leave_200ms_ease-in_forwards]' : 'animate-enter'),
      )}
    >
      <AvatarBackdrop person={backdrop} veil="bg-card/80" />
      <div
        className={cn(
          'relative flex w-full flex-wrap items-center justify-center gap-x-6 gap-y-4',
          isTheater && 'min-h-0 flex-1 content-center-safe overflow-y-auto p-6',
        )}
      >
        {pending && <PendingPeerPerson pubkey={pending} size={size} theater={isTheater} />}
        {people.map((participant) => (
          <AudioStageParticipant
            key={participant.identity}
            participant={participant}
            speaking={speaking.includes(participant.identity)}
            size={size}
            theater={isTheater}
          />
        ))}
        {overflow > 0 && (
          <span
            className={cn(
              'num grid place-items-center rounded-full bg-wash-3 font-semibold',
              AUDIO_AVATAR_SIZES[size].avatar,
            )}
          >
            +{overflow}
          </span>
        )}
      </div>
      <div className="relative flex min-h-5 items-center gap-2 text-sm text-muted-foreground">
        <CallStatusText {...status} />
        <RecordingIndicator />
      </div>
      <div className={cn('relative flex flex-wrap items-center justify-center gap-2', isTheater && 'p-4')}>
        {hasVideo && (
          <Button size="small" data-control="video" icon={<Video className="size-4" />} onClick={props.onShowVideo}>
            {formatMessage(MESSAGES.showVideo)}
          </Button>
        )}
        <CallControlsBar isLarge={isTheater} />
      </div>
      <IconButton
        label={formatMessage(isTheater ? MESSAGES.exitFullScreen : MESSAGES.fullScreen)}
        className="absolute! top-[calc(0.5rem+env(safe-area-inset-top))] right-2"
        onClick={props.onToggleTheater}
      >
        {isTheater ? <Minimize /> : <Maximize />}
      </IconButton>
      <ReactionsOverlay />
    </div>
  );
}
