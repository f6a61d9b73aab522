import { useContext } from 'react';
import { OnlyIconsContext } from '#src/shell/ui/panes/only-icons-context.ts';
import type { GroupPartProps } from '#src/groups/parts.ts';
import { useVoiceActivity } from '../../context.ts';
import { VoicePresenceList } from '../voice-presence-list.tsx';
import { useCanHaveCall, useIsInGroupCall, usePeopleInGroupCall } from './use-group-call.ts';

/** The people in a group's call, below the group's row. */
export function GroupCallPeople(props: GroupPartProps) {
  const isIcon = useContext(OnlyIconsContext);
  const People = useIsInGroupCall(props) ? PeopleAroundMe : PeopleInCall;
  return useCanHaveCall(props) && !isIcon ? (
    <div className="ps-6">
      <People {...props} />
    </div>
  ) : null;
}

const PeopleInCall = ({ groupId, relayUrl }: GroupPartProps) => (
  <VoicePresenceList participants={usePeopleInGroupCall(relayUrl, groupId)} canWatch={false} />
);

/** Uses the room's own state, which is faster than the relay's. */
function PeopleAroundMe({ groupId, relayUrl }: GroupPartProps) {
  const { mutedPubkeys, speakingPubkeys, streamingPubkeys, voiceRoomPubkeys } = useVoiceActivity();
  const announced = usePeopleInGroupCall(relayUrl, groupId);
  return (
    <VoicePresenceList
      participants={voiceRoomPubkeys ?? announced}
      speaking={speakingPubkeys}
      muted={mutedPubkeys}
      streaming={streamingPubkeys}
    />
  );
}
