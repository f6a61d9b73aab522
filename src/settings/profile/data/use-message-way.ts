import { useAcceptedDms } from '#src/accounts/lists/follows/use-chosen-conversations.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { setPendingShare } from '#src/shell/launch/pending-share.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { joinPeerKey } from '#src/dm/conversation-key.ts';
import { useClosedDms } from '#src/dm/side/use-closed-dms.ts';
import { useStartedDms } from '#src/dm/side/use-started-dms.ts';

interface MessageWayOptions {
  /**
   * Set it if the user wants to start a conversation. Otherwise they may only want to read a stranger's messages and
   * decide then.
   */
  readonly begins?: boolean;
  /** The initial content of the text box, which the user can then send. */
  readonly text?: string | undefined;
}

/** Opens the private conversation with a user. Undefined if there can't be one. */
export function useMessageWay(
  pubkey: string,
  { begins = false, text }: MessageWayOptions = {},
): (() => void) | undefined {
  const navigate = useNavigate();
  const dmsDisabled = useSetting('dmsDisabled');
  const user = useCurrentUser().user;
  const npub = safeNpubEncode(pubkey);
  const { reopen } = useClosedDms();
  const { accept } = useAcceptedDms();
  const startedDms = useStartedDms();
  const canMessage = !dmsDisabled && user && user.pubkey !== pubkey && npub;
  if (!canMessage) return undefined;
  return () => {
    if (begins) {
      // From now on the conversation stays in the list, even without messages, and isn't a message request any more.
      const conversation = joinPeerKey([pubkey]);
      reopen(conversation);
      accept(pubkey);
      startedDms.start(conversation);
    }
    const path = `/dm/${npub}`;
    if (text) setPendingShare({ text, files: [] }, path);
    void navigate(path);
  };
}
