// For tests: a device with an open conversation, and everything that its page reads.
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { tagValue } from '#src/core/nostr/tags.ts';
import { type Device, openDevice } from '../conversation/dm-device.fixture.tsx';
import { joinPeerKey } from '../conversation-key.ts';
import { useNip04Conversations } from '../legacy/use-nip04-conversations.ts';
import type { Person } from '../person.fixture.ts';
import { useDmCallPeerLikelihood } from '../side/use-call-likelihood.ts';
import { useClosedDms } from '../side/use-closed-dms.ts';
import { useDmSearch } from '../side/use-dm-search.ts';
import { useDm17ReplyParents } from '../side/use-reply-parents.ts';
import { useHasUnreadDms } from '../read-marks/unread-dms.ts';
import { useDmTyping } from '../typing/use-typing.ts';
import { useDmProtocolPref } from './use-dm-protocol-pref.ts';
import { useDmTransport } from './use-dm-transport.ts';

function useTalk(peer: Pubkey) {
  const conversation = joinPeerKey([peer]);
  const controls = useDmTransport(conversation);
  const old = useNip04Conversations({ decryptPreviews: true });
  return {
    ...controls,
    ...useDmTyping(conversation, true, controls.transport.messages),
    ...useDmProtocolPref(peer),
    old,
    hasUnread: useHasUnreadDms(),
    closeConversation: useClosedDms().close,
    likelihood: useDmCallPeerLikelihood(
      peer,
      controls.transport.messages.some(({ pubkey }) => pubkey === peer),
    ),
    /** The message that the last one replies to. */
    parents: useDm17ReplyParents(conversation, controls.transport.messages.slice(-1), ({ tags }) =>
      tagValue(tags, 'e'),
    ),
    found: useDmSearch('needle', old.events).get(conversation)?.text,
  };
}

export type TalkDevice = Device<ReturnType<typeof useTalk>>;

export const openTalkDevice = (person: Person, peer: Person, relays: Person['inbox']): TalkDevice =>
  openDevice({ person, relays }, () => useTalk(peer.pubkey));
