import { useContext } from 'react';
import { useAcceptedDms } from '#src/accounts/lists/follows/use-chosen-conversations.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { HasPageContext } from '#src/shell/routes/built-pages.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { joinPeerKey } from '#src/dm/conversation-key.ts';
import { useClosedDms } from '#src/dm/side/use-closed-dms.ts';
import { useStartedDms } from '#src/dm/side/use-started-dms.ts';

/**
 * Opens the private conversation with somebody; nothing where there can be none. Who `begins` it wants to write to them:
 * others may only want to read what a stranger has sent, and decide then.
 */
export function useMessageWay(pubkey: string, { begins = false } = {}): (() => void) | undefined {
  const navigate = useNavigate();
  const hasPage = useContext(HasPageContext)('/dm');
  const dmsDisabled = useSetting('dmsDisabled');
  const user = useCurrentUser().user;
  const npub = safeNpubEncode(pubkey);
  const { reopen } = useClosedDms();
  const { accept } = useAcceptedDms();
  const startedDms = useStartedDms();
  const canMessage = hasPage && !dmsDisabled && user && user.pubkey !== pubkey && npub;
  if (!canMessage) return undefined;
  return () => {
    if (begins) {
      // It stays in the list from now on, also without a message in it, and is no stranger's request any more.
      const conversation = joinPeerKey([pubkey]);
      reopen(conversation);
      accept(pubkey);
      startedDms.start(conversation);
    }
    void navigate(`/dm/${npub}`);
  };
}
