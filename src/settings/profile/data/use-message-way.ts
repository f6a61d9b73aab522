import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { safeNpubEncode } from '#src/core/nostr/nip19.ts';
import { HasPageContext } from '#src/shell/routes/built-pages.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';

/** Opens the private conversation with somebody; nothing where there can be none. */
export function useMessageWay(pubkey: string): (() => void) | undefined {
  const navigate = useNavigate();
  const hasPage = useContext(HasPageContext)('/dm');
  const dmsDisabled = useSetting('dmsDisabled');
  const user = useCurrentUser().user;
  const npub = safeNpubEncode(pubkey);
  const canMessage = hasPage && !dmsDisabled && user && user.pubkey !== pubkey && npub;
  return canMessage ? () => void navigate(`/dm/${npub}`) : undefined;
}
