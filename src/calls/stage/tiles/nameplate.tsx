import { MicOff, MonitorUp } from 'lucide-react';
import type { ReactNode } from 'react';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useScreenShareVolume, useUserVolume } from '../../people/use-volumes.ts';
import { VoiceVolumeControl } from '../../people/voice-user-menu.tsx';
import { ParticipantRecordingBadge } from '../../recorder/recording-indicator.tsx';
import type { RoomParticipant } from '../../rooms/room-state.ts';
import type { ParticipantIdentity } from '../people/use-participant-identity.ts';
import { NAMEPLATE } from './tile-parts.tsx';

const MESSAGES = messageDescriptorMap({
  you: { id: 'callStage.personYou', defaultMessage: '{name} (you)' },
  screen: { id: 'callStage.screenOf', defaultMessage: "{name}'s screen" },
  ownScreen: { id: 'callStage.screenOfYou', defaultMessage: "{name}'s screen (you)" },
  screenShareOf: { id: 'callStage.screenShareOf', defaultMessage: "{name}'s screen share" },
  volumeFor: { id: 'callStage.volumeFor', defaultMessage: 'Volume for {name}' },
  screenShareVolumeFor: { id: 'callStage.screenShareVolumeFor', defaultMessage: 'Screen share volume for {name}' },
});

export interface NameplateProps {
  readonly participant: RoomParticipant;
  readonly identity: ParticipantIdentity;
  readonly isScreen?: boolean;
  /** If `false`, only the signs are shown. */
  readonly isNamed?: boolean;
}

/** The name of the person that a tile shows. For others, it also opens a menu that sets their volume. */
export function Nameplate({ participant, identity, isScreen = false, isNamed = true }: NameplateProps) {
  const { isLocal, hasMicrophone } = participant;
  const { person, displayName } = identity;
  const name = person ? <UserName pubkey={person} name={displayName} /> : displayName;
  const text = isScreen ? (isLocal ? MESSAGES.ownScreen : MESSAGES.screen) : isLocal ? MESSAGES.you : undefined;
  const content = (
    <>
      {isScreen && <MonitorUp className="size-3.5! stroke-2" />}
      {!isScreen && !hasMicrophone && <MicOff className="size-3.5! stroke-2" />}
      {!isScreen && person && <ParticipantRecordingBadge pubkey={person} />}
      {isNamed && <span className="truncate">{text ? <AppMessage {...text} values={{ name }} /> : name}</span>}
    </>
  );
  if (isLocal) return <span className={cn(NAMEPLATE, 'empty:hidden')}>{content}</span>;
  return (
    <VolumeNameplate identity={identity} isScreen={isScreen}>
      {content}
    </VolumeNameplate>
  );
}

interface VolumeNameplateProps {
  readonly identity: ParticipantIdentity;
  readonly isScreen: boolean;
  readonly children: ReactNode;
}

function VolumeNameplate({ identity: { pubkey, person, displayName }, isScreen, children }: VolumeNameplateProps) {
  const { formatMessage } = useAppIntl();
  const voice = useUserVolume(pubkey);
  const screen = useScreenShareVolume(pubkey);
  const [volume, apply] = isScreen ? screen : voice;
  const name = person ? <UserName pubkey={person} name={displayName} /> : displayName;
  const label = formatMessage(isScreen ? MESSAGES.screenShareVolumeFor : MESSAGES.volumeFor, { name: displayName });
  return (
    <Popover>
      <PopoverTrigger
        aria-label={label}
        className={cn(NAMEPLATE, 'relative hover:bg-black/80 touch:after:absolute touch:after:-inset-2.5')}
      >
        {children}
      </PopoverTrigger>
      <PopoverContent align="start" aria-label={label} className="w-56">
        <div className="flex justify-between gap-2 px-2 pt-1 font-medium">
          <span className="truncate">
            {isScreen ? <AppMessage {...MESSAGES.screenShareOf} values={{ name }} /> : name}
          </span>
          <span className="num">{Math.round(volume * 100)}%</span>
        </div>
        <div className="px-2">
          <VoiceVolumeControl
            volume={volume}
            apply={apply}
            displayName={displayName}
            target={isScreen ? 'screenShare' : 'user'}
          />
        </div>
      </PopoverContent>
    </Popover>
  );
}
