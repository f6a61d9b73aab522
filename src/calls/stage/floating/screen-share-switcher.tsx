import { ChevronLeft, ChevronRight, MonitorUp } from 'lucide-react';
import type { SyntheticEvent } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import type { RoomParticipant } from '../../rooms/room-state.ts';
import { useParticipantIdentity } from '../people/use-participant-identity.ts';

const MESSAGES = messageDescriptorMap({
  prevShare: { id: 'callStage.prevShare', defaultMessage: 'Previous screen share' },
  nextShare: { id: 'callStage.nextShare', defaultMessage: 'Next screen share' },
  yourScreen: { id: 'callStage.yourScreen', defaultMessage: 'Your screen' },
  screenShare: { id: 'callStage.screenShare', defaultMessage: 'Screen share' },
});

/** A press on these buttons must neither drag nor activate the window. */
const keep = (event: SyntheticEvent) => event.stopPropagation();
const BUTTON = 'size-7! text-white hover:bg-white/20! hover:text-white!';

export interface ScreenShareSwitcherProps {
  /** `undefined` for the user's own screen if the desktop shell sends it. */
  readonly participant: RoomParticipant | undefined;
  readonly index: number;
  readonly total: number;
  readonly onStep: (by: -1 | 1) => void;
}

export function ScreenShareSwitcher({ participant, index, total, onStep }: ScreenShareSwitcherProps) {
  const { formatMessage } = useAppIntl();
  return (
    <div
      role="presentation"
      onPointerDown={keep}
      onClick={keep}
      className="absolute top-2 left-2 z-10 flex max-w-[calc(100%-3.5rem)] items-center gap-1 rounded-sm bg-black/60 text-xs text-white"
    >
      <IconButton label={formatMessage(MESSAGES.prevShare)} className={BUTTON} onClick={() => onStep(-1)}>
        <ChevronLeft className="size-3.5! stroke-2" />
      </IconButton>
      <MonitorUp className="size-3.5! stroke-2" />
      {participant && (
        <span className="truncate">
          <SharerLabel participant={participant} />
        </span>
      )}
      <span className="num">
        {index + 1}/{total}
      </span>
      <IconButton label={formatMessage(MESSAGES.nextShare)} className={BUTTON} onClick={() => onStep(1)}>
        <ChevronRight className="size-3.5! stroke-2" />
      </IconButton>
    </div>
  );
}

function SharerLabel({ participant }: { readonly participant: RoomParticipant }) {
  const { formatMessage } = useAppIntl();
  const { person, displayName } = useParticipantIdentity(participant);
  if (participant.isLocal) return formatMessage(MESSAGES.yourScreen);
  return person ? <UserName pubkey={person} name={displayName} /> : formatMessage(MESSAGES.screenShare);
}
