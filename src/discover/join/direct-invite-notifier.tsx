import { useEffect, useEffectEvent, useRef, useState } from 'react';
import { needsDecryptConsent, useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { useIsPageCovered } from '#src/core/sync/page-cover.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useLocation, useNavigate } from '#src/shell/routes/router.tsx';
import { useIsSigningUp } from '#src/shell/routes/signup-in-progress.ts';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast, type ToastHandle } from '#src/shell/ui/toasts/toast.ts';
import type { InviteInboxItem } from '#src/community/admin/invites/received/direct-invites.ts';
import { useInviteInbox } from '#src/community/admin/invites/received/use-invite-inbox.ts';
import { watchDirectInvites } from '#src/community/admin/invites/received/watch-direct-invites.ts';
import { StartedConversationsProvider } from '#src/dm/index/started-conversations-provider.tsx';
import { CatchUpKeyCheck } from './catch-up-key-check.tsx';

const MESSAGES = messageDescriptorMap({
  newInvites: {
    id: 'directInviteNotifier.newInvites',
    defaultMessage: '{count, plural, one {# new community invite} other {# new community invites}}',
  },
  newChannelKeys: { id: 'directInviteNotifier.newChannelKeys', defaultMessage: 'New channel keys offered' },
  newInvite: { id: 'directInviteNotifier.newInvite', defaultMessage: 'New community invite' },
  view: { id: 'directInviteNotifier.view', defaultMessage: 'View' },
  viewInvites: { id: 'directInviteNotifier.viewInvites', defaultMessage: 'View invites' },
});

const INVITES_ROUTE = '/invites';

/** Receives the invites that others send to the account, and announces them. */
export function DirectInviteNotifier() {
  const { user } = useCurrentUser();
  return (
    user?.signer.nip44 && (
      <StartedConversationsProvider>
        <Notifier key={user.pubkey} />
      </StartedConversationsProvider>
    )
  );
}

function Notifier() {
  useIncomingInvites();
  const { catchUps, items } = useInviteInbox();
  useAnnouncements(items);
  return catchUps.map((invite) => <CatchUpKeyCheck key={invite.wrapId} invite={invite} />);
}

/** If the key is outside the app, each decryption may ask the user, so it needs their consent. */
function useIncomingInvites(): void {
  const { user } = useCurrentUser();
  const { nostr: pool } = useNostr();
  const { consent } = useDecryptConsent();
  const mayOpen = user !== undefined && (!needsDecryptConsent(user.method) || consent === 'allowed');
  useEffect(() => user && watchDirectInvites({ pool, user }, mayOpen), [pool, user, mayOpen]);
}

function useAnnouncements(items: readonly InviteInboxItem[]): void {
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { user } = useCurrentUser();
  const isPageCovered = useIsPageCovered();
  const isBusy = useIsSigningUp(user?.pubkey) || isPageCovered;
  const isOnPage = useLocation().pathname === INVITES_ROUTE;
  const [announced] = useState(() => new Set<string>());
  const notice = useRef<ToastHandle>(undefined);
  const announce = useEffectEvent(() => {
    const fresh = items.filter(({ invite, unread }) => (unread || isOnPage) && !announced.has(invite.wrapId));
    for (const { invite } of fresh) announced.add(invite.wrapId);
    const [first] = fresh;
    if (isOnPage) notice.current?.dismiss();
    if (!first || isOnPage) return;
    const { catchUp, name } = first.invite;
    const ofOne = { title: formatMessage(catchUp ? MESSAGES.newChannelKeys : MESSAGES.newInvite), description: name };
    notice.current = toast({
      ...(fresh.length > 1 ? { title: formatMessage(MESSAGES.newInvites, { count: fresh.length }) } : ofOne),
      action: (
        <ToastAction altText={formatMessage(MESSAGES.viewInvites)} onClick={() => void navigate(INVITES_ROUTE)}>
          {formatMessage(MESSAGES.view)}
        </ToastAction>
      ),
    });
  });
  const ids = items.map(({ invite }) => invite.wrapId).join();
  useEffect(() => {
    if (!isBusy) announce();
  }, [ids, isOnPage, isBusy]);
}
