import { Phone, PhoneCall } from 'lucide-react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import type { GroupPartProps } from '#src/groups/parts.ts';
import { controlsOf } from '../../provider/call-controls.ts';
import { OngoingCall } from '../../provider/call-provider.tsx';
import { useHeldCallStore } from '../../provider/held-call.ts';
import { useCanHaveCall, useIsInGroupCall } from './use-group-call.ts';

const MESSAGES = messageDescriptorMap({
  join: { id: 'groupPage.joinVoice', defaultMessage: 'Join voice' },
  joined: { id: 'groupPage.inVoice', defaultMessage: 'In voice' },
});

/** The call button in the header of a group that supports calls. */
export function GroupVoiceButton(props: GroupPartProps) {
  const { groupId, relayUrl } = props;
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const store = useHeldCallStore();
  const isIn = useIsInGroupCall(props);
  const canTalk = useCanHaveCall(props);
  if (!user || !canTalk) return null;
  if (isIn) {
    return (
      <IconButton label={formatMessage(MESSAGES.joined)} disabled className="text-success! opacity-100!">
        <PhoneCall />
      </IconButton>
    );
  }
  return (
    <IconButton
      {...wayTo(OngoingCall)}
      label={formatMessage(MESSAGES.join)}
      onClick={() => controlsOf(store).actions.joinCall(relayUrl, groupId)}
    >
      <Phone />
    </IconButton>
  );
}
