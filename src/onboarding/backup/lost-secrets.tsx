import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useSyncExternalStore } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { getLogins, subscribeLogins } from '#src/accounts/login/logins.ts';
import { LOGIN_LOST, takeUnreportedLosses } from '#src/accounts/login/lost-logins.ts';
import { recoverLogins } from '#src/accounts/login/recover-logins.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { shortNpub } from '#src/core/nostr/nip19.ts';
import { authorQueryOptions } from '#src/core/profiles/author-query.ts';
import { useEventStore } from '#src/core/store/use-event-store.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { isAnonymousName, useProfileDisplayName } from '#src/shell/ui/people/display-name.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { leaveLostWallet } from '#src/wallet/connections/wallet-connections.ts';

const TEXTS = messageDescriptorMap({
  signedOut: { id: 'lostSecrets.signedOut', defaultMessage: '{name} is signed out' },
  wallets: {
    id: 'lostSecrets.wallets',
    defaultMessage:
      'This browser has deleted the connections to your wallets, probably because the device was full. Connect them again in the settings.',
  },
});

/** Reports once which other accounts and wallets have become unusable because the browser has deleted their keys. */
export function LostSecrets(): null {
  const logins = useSyncExternalStore(subscribeLogins, getLogins);
  const me = useCurrentUser().user?.pubkey;
  useEffect(() => {
    recoverLogins().catch(() => {}); // The next start tries again.
  }, []);
  useEffect(() => {
    // The user may have signed in again.
    const gone = takeUnreportedLosses().filter((lost) => !logins.some(({ pubkey }) => pubkey === lost));
    for (const pubkey of gone) {
      toast({ title: <SignedOut pubkey={pubkey} />, description: translate(LOGIN_LOST), duration: Infinity });
    }
  }, [logins]);
  useEffect(() => {
    if (!me) return;
    leaveLostWallet(me).then(
      (isLost) => isLost && toast({ title: translate(TEXTS.wallets), duration: Infinity }),
      () => {}, // The device's secrets are locked, and may open at the next start.
    );
  }, [me]);
  return null;
}

/** Doesn't request the profile, because relays would learn that the accounts belong together. */
function SignedOut({ pubkey }: { readonly pubkey: Pubkey }) {
  const { formatMessage } = useAppIntl();
  const { data } = useQuery(authorQueryOptions(useQueryClient(), useEventStore(), pubkey));
  const name = useProfileDisplayName(data?.metadata, pubkey);
  return formatMessage(TEXTS.signedOut, { name: isAnonymousName(name) ? shortNpub(pubkey) : name });
}
