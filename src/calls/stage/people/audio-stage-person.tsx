import { Hand, MicOff } from 'lucide-react';
import type { ReactNode } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useCallFeatures, useStreamWatching, useVoiceActivity } from '../../context.ts';
import { LiveBadge, RecordingBadges } from '../../people/badges.tsx';
import { VoiceUserContextMenu } from '../../people/voice-user-menu.tsx';
import type { RoomParticipant } from '../../rooms/room-state.ts';
import type { AudioAvatarSize } from '../layout/audio-avatar-size.ts';
import { CallAvatar } from './call-avatar.tsx';
import { useParticipantIdentity } from './use-participant-identity.ts';

const MESSAGES = messageDescriptorMap({
  you: { id: 'callStage.you', defaultMessage: 'You' },
  muted: { id: 'callStage.muted', defaultMessage: 'Muted' },
  handRaised: { id: 'callStage.handRaised', defaultMessage: 'Hand raised' },
});

/** Classes for the avatar, and for the badges at its edge. */
export const AUDIO_AVATAR_SIZES: Readonly<
  Record<AudioAvatarSize, { readonly avatar: string; readonly badge: string; readonly icon: string }>
> = {
  xl: { avatar: 'size-32!', badge: 'size-8', icon: 'size-4!' },
  lg: { avatar: 'size-24!', badge: 'size-7', icon: 'size-4!' },
  md: { avatar: 'size-20!', badge: 'size-6', icon: 'size-3.5!' },
  sm: { avatar: 'size-16!', badge: 'size-6', icon: 'size-3.5!' },
  xs: { avatar: 'size-12!', badge: 'size-5', icon: 'size-3!' },
};

interface AvatarLayout {
  readonly size: AudioAvatarSize;
  readonly theater: boolean;
}

export interface AudioStageParticipantProps extends AvatarLayout {
  readonly participant: RoomParticipant;
  readonly speaking: boolean;
}

export function AudioStageParticipant({ participant, speaking, size, theater }: AudioStageParticipantProps) {
  const { formatMessage } = useAppIntl();
  const { isLocal, hasMicrophone } = participant;
  const { person, pubkey, verified, displayName } = useParticipantIdentity(participant);
  const { raisedHands, streamingPubkeys } = useVoiceActivity();
  const { recording } = useCallFeatures();
  const { watch } = useStreamWatching();
  const isIn = (people: ReadonlySet<Pubkey> | undefined) => person !== undefined && people?.has(person) === true;
  const content = (
    <PersonBox
      person={person}
      caption={
        isLocal ? formatMessage(MESSAGES.you) : person ? <UserName pubkey={person} name={displayName} /> : displayName
      }
      speaking={speaking}
      size={size}
      theater={theater}
    >
      {!hasMicrophone && (
        <Badge size={size} label={formatMessage(MESSAGES.muted)} className="right-0 bottom-0 text-destructive">
          <MicOff className={AUDIO_AVATAR_SIZES[size].icon} />
        </Badge>
      )}
      {isIn(raisedHands) && (
        <Badge size={size} label={formatMessage(MESSAGES.handRaised)} className="top-0 right-0 text-warning">
          <Hand className={AUDIO_AVATAR_SIZES[size].icon} />
        </Badge>
      )}
      {(isIn(recording?.recorders) || isIn(recording?.refusing)) && (
        <Badge size={size} className="top-0 left-0">
          <RecordingBadges recording={isIn(recording?.recorders)} refusing={isIn(recording?.refusing)} />
        </Badge>
      )}
      {isIn(streamingPubkeys) && (
        <span className="absolute -bottom-1.5 left-1/2 -translate-x-1/2">
          <LiveBadge onWatch={isLocal || !person ? undefined : () => watch(person)} />
        </span>
      )}
    </PersonBox>
  );
  if (isLocal) return content;
  return (
    <VoiceUserContextMenu pubkey={pubkey} displayName={displayName} verified={verified}>
      {content}
    </VoiceUserContextMenu>
  );
}

/** Somebody who is being called and hasn't joined yet. */
export function PendingPeerPerson({ pubkey, size, theater }: AvatarLayout & { readonly pubkey: Pubkey }) {
  const { data } = useAuthor(pubkey);
  const name = useDisplayName(pubkey, data?.metadata);
  return (
    <PersonBox
      person={pubkey}
      caption={<UserName pubkey={pubkey} name={name} />}
      speaking={false}
      size={size}
      theater={theater}
      className="opacity-80"
    />
  );
}

interface PersonBoxProps extends AvatarLayout {
  readonly person: Pubkey | undefined;
  readonly caption: ReactNode;
  readonly speaking: boolean;
  readonly className?: string;
  /** Badges at the edge of the avatar. */
  readonly children?: ReactNode;
}

/** Passes on the props of a menu trigger, because a menu may open from it. */
function PersonBox({ person, caption, speaking, size, theater, className, children, ...trigger }: PersonBoxProps) {
  return (
    <div {...trigger} className={cn('flex flex-col items-center gap-2', className)}>
      <span className={cn('relative flex transition-transform duration-200', speaking && 'scale-105')}>
        <CallAvatar person={person} isSpeaking={speaking} className={AUDIO_AVATAR_SIZES[size].avatar} />
        {children}
      </span>
      <span className={cn('max-w-28 truncate font-medium', theater ? 'text-ui' : 'text-xs')}>{caption}</span>
    </div>
  );
}

interface BadgeProps {
  readonly size: AudioAvatarSize;
  readonly label?: string;
  readonly className: string;
  readonly children: ReactNode;
}

const Badge = ({ size, label, className, children }: BadgeProps) => (
  <span
    role={label && 'img'}
    aria-label={label}
    data-tip={label}
    className={cn(
      'absolute flex min-w-max items-center justify-center gap-0.5 rounded-full border border-line bg-popover',
      AUDIO_AVATAR_SIZES[size].badge,
      className,
    )}
  >
    {children}
  </span>
);
