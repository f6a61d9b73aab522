import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useDmCall } from '#src/dm/calls/dm-call-context.ts';
import { useVoiceActivity } from '../context.ts';
import { VoiceAvatarStack } from '../people/voice-avatar-stack.tsx';

/** Shows who is in a conversation's call. */
export function DmCallPeople({ peer }: { readonly peer: Pubkey }) {
  const self = useCurrentUser().user?.pubkey;
  const { caller, talkingWith } = useDmCall();
  const { voiceRoomPubkeys = [] } = useVoiceActivity();
  if (talkingWith === peer) return <VoiceAvatarStack participants={voiceRoomPubkeys.filter((each) => each !== self)} />;
  return caller === peer && <VoiceAvatarStack participants={[peer]} />;
}
