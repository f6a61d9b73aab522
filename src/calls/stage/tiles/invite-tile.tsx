import { MonitorUp } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useStreamWatching } from '../../context.ts';
import { LiveBadge } from '../../people/badges.tsx';
import type { RoomParticipant } from '../../rooms/room-state.ts';
import { AvatarBackdrop } from '../people/call-avatar.tsx';
import { useParticipantIdentity } from '../people/use-participant-identity.ts';

const MESSAGES = messageDescriptorMap({
  watchStream: { id: 'callStage.watchStream', defaultMessage: 'Watch stream' },
});

export interface InviteTileProps {
  readonly participant: RoomParticipant;
  readonly owner: string;
}

/** Somebody shares a screen. It is only received once the user asks to watch it. */
export function InviteTile({ participant, owner }: InviteTileProps) {
  const { formatMessage } = useAppIntl();
  const { watch } = useStreamWatching();
  const { person, displayName } = useParticipantIdentity(participant);
  return (
    <div className="relative grid size-full place-content-center justify-items-center gap-2 overflow-hidden rounded-lg bg-secondary p-2">
      <AvatarBackdrop person={person} />
      <span className="relative flex max-w-full min-w-0 items-center gap-1.5 rounded-sm bg-black/60 px-1.5 py-0.5 text-xs font-medium text-white">
        <LiveBadge onWatch={() => watch(owner)} />
        <span className="truncate">{person ? <UserName pubkey={person} name={displayName} /> : displayName}</span>
      </span>
      <Button variant="primary" size="small" icon={<MonitorUp className="size-4" />} onClick={() => watch(owner)}>
        {formatMessage(MESSAGES.watchStream)}
      </Button>
    </div>
  );
}
