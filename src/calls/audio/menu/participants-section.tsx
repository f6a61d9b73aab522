import { Track } from 'livekit-client';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { AvatarInitial } from '#src/shell/ui/people/avatar-initial.tsx';
import { Avatar, AvatarFallback } from '#src/shell/ui/people/avatar.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useCallIdentityResolver } from '../../context.ts';
import { useRoomState, type RoomParticipant } from '../../rooms/room-state.ts';
import { VoiceVolumeControl } from '../../people/voice-user-menu.tsx';
import { useScreenShareVolume, useUserVolume } from '../../people/use-volumes.ts';
import { MenuSection } from './menu-section.tsx';

const TEXTS = messageDescriptorMap({
  participants: { id: 'voiceBar.participants', defaultMessage: 'Participants' },
  unverified: { id: 'voiceBar.unverified', defaultMessage: 'Unverified' },
  screenShare: { id: 'voiceBar.screenShare', defaultMessage: 'Screen share' },
});

/** Sets the volume of each other participant on this device. */
export function ParticipantsSection() {
  const { formatMessage } = useAppIntl();
  const others = useRoomState().participants.filter(({ isLocal }) => !isLocal);
  if (others.length === 0) return null;
  return (
    <MenuSection label={formatMessage(TEXTS.participants)}>
      {others.map((other) => (
        <ParticipantVolumeRow key={other.participant.sid || other.identity} participant={other} />
      ))}
    </MenuSection>
  );
}

function ParticipantVolumeRow({ participant: { identity, tracks } }: { readonly participant: RoomParticipant }) {
  const { formatMessage } = useAppIntl();
  const { pubkey, verified } = useCallIdentityResolver()(identity);
  const { data } = useAuthor(verified ? pubkey : undefined);
  const knownName = useDisplayName(verified ? pubkey : undefined, data?.metadata);
  const name = verified ? knownName : formatMessage(TEXTS.unverified);
  const [volume, setVolume] = useUserVolume(pubkey);
  const [shareVolume, setShareVolume] = useScreenShareVolume(pubkey);
  const hasShareSound = tracks.some(({ source }) => source === Track.Source.ScreenShareAudio);
  return (
    <div role="group" aria-label={name} className="grid gap-1 px-2 py-1.5">
      <span className="flex items-center gap-2">
        {verified ? (
          <PersonAvatar pubkey={pubkey} className="size-5" />
        ) : (
          <Avatar aria-hidden className="size-5">
            <AvatarFallback>
              <AvatarInitial name={name} />
            </AvatarFallback>
          </Avatar>
        )}
        <span className="min-w-0 flex-1 truncate">
          <UserName pubkey={verified ? pubkey : undefined} name={name} />
        </span>
        <Percentage volume={volume} />
      </span>
      <VoiceVolumeControl volume={volume} apply={setVolume} displayName={name} />
      {hasShareSound && (
        <>
          <span className="flex items-center gap-2 text-sm text-muted-foreground">
            <span className="flex-1">{formatMessage(TEXTS.screenShare)}</span>
            <Percentage volume={shareVolume} />
          </span>
          <VoiceVolumeControl volume={shareVolume} apply={setShareVolume} displayName={name} target="screenShare" />
        </>
      )}
    </div>
  );
}

const Percentage = ({ volume }: { readonly volume: number }) => (
  <span className="num text-sm text-muted-foreground">{Math.round(volume * 100)}%</span>
);
