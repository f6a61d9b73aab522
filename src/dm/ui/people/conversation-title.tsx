import type { Pubkey } from '#src/core/contracts/ids.ts';
import { useProfilesPending } from '#src/core/profiles/profile-pending.ts';
import { NamePlaceholder, UserName } from '#src/shell/ui/people/user-name.tsx';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { namedParticipants } from '../../participant-names.ts';

export interface ConversationTitleProps {
  readonly peers: readonly Pubkey[];
  /** From `useDmConversationName`. */
  readonly name: string;
}

/**
 * Renders the name of a conversation, with the person's custom emoji. For a group, shows a placeholder until all names
 * are known.
 */
export function ConversationTitle({ name, peers }: ConversationTitleProps) {
  const self = useCurrentUser().user?.pubkey;
  const isPending = useProfilesPending(peers.length > 1 ? namedParticipants(peers) : []);
  const [peer] = peers;
  if (peers.length > 1) return isPending ? <NamePlaceholder /> : name;
  return peer === self ? name : <UserName pubkey={peer} name={name} />;
}
