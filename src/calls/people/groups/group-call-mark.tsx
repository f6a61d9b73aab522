import { Phone, Volume2 } from 'lucide-react';
import { useContext } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { OnlyIconsContext } from '#src/shell/ui/panes/only-icons-context.ts';
import type { GroupPartProps } from '#src/groups/parts.ts';
import { Sign } from '../badges.tsx';
import { useCanHaveCall, useIsInGroupCall, usePeopleInGroupCall } from './use-group-call.ts';

const MESSAGES = messageDescriptorMap({
  active: { id: 'channelSidebar.voiceActive', defaultMessage: 'Voice active' },
  inHere: { id: 'channelSidebar.inVoiceHere', defaultMessage: "You're in voice here" },
});

/** Marks a group's row while it has a call. */
export function GroupCallMark(props: GroupPartProps) {
  const isIcon = useContext(OnlyIconsContext);
  return useCanHaveCall(props) && !isIcon ? <Mark {...props} /> : null;
}

function Mark(props: GroupPartProps) {
  const { formatMessage } = useAppIntl();
  const isIn = useIsInGroupCall(props);
  const isOccupied = usePeopleInGroupCall(props.relayUrl, props.groupId).length > 0;
  if (!isIn && !isOccupied) return null;
  return (
    <Sign
      label={formatMessage(isIn ? MESSAGES.inHere : MESSAGES.active)}
      className="text-success in-aria-[current=page]:text-inherit"
    >
      {isIn ? <Phone className="size-3.5" /> : <Volume2 className="size-3.5" />}
    </Sign>
  );
}
