import { useMutation } from '@tanstack/react-query';
import { Trash2 } from 'lucide-react';
import { useState, type ReactNode } from 'react';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { once } from '#src/accounts/login/once.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { allAccountRelays, RELAY_SETTINGS, selfStateRelays } from '#src/core/config/account-relays.ts';
import { displayHost } from '#src/core/urls/sanitize-url.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { sleep } from '#src/core/clock.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import {
  AlertDialog,
  AlertDialogCancel,
  AlertDialogContent,
  AlertDialogDescription,
  AlertDialogFooter,
  AlertDialogHeader,
  AlertDialogTitle,
} from '#src/shell/ui/overlays/alert-dialog.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { ToneTile } from '#src/shell/ui/overlays/dialog.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { logOut } from '#src/onboarding/logout/log-out.ts';
import { noteLogout } from '#src/onboarding/logout/note-logout.ts';
import { askMissing, requestToVanish, type VanishRequest } from './request-to-vanish.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'requestToVanishDialog.title', defaultMessage: 'delete account' },
  deleteAccount: { id: 'requestToVanishDialog.deleteAccount', defaultMessage: 'Delete Account' },
  deleting: { id: 'requestToVanishDialog.deleting', defaultMessage: 'Deleting…' },
  deletedTitle: { id: 'requestToVanishDialog.deleted.title', defaultMessage: 'Account deleted' },
  deletedDescription: {
    id: 'requestToVanishDialog.deleted.description',
    defaultMessage: 'Your relays have been asked to delete everything. You are being logged out.',
  },
  missingTitle: { id: 'requestToVanishDialog.missing.title', defaultMessage: 'Not deleted everywhere yet' },
  missingDescription: {
    id: 'requestToVanishDialog.missing.description',
    defaultMessage:
      'These relays haven’t accepted the request to delete your data: {relays}. Try again before you log out. After that you can’t ask them any more.',
  },
  logOut: { id: 'accountSwitcher.logOut', defaultMessage: 'Log out' },
  failedTitle: { id: 'requestToVanishDialog.failed.title', defaultMessage: 'Failed to delete account' },
  failedDescription: {
    id: 'requestToVanishDialog.failed.description',
    defaultMessage: 'Something went wrong. You can try again.',
  },
  notLoggedIn: { id: 'useRequestToVanish.notLoggedIn', defaultMessage: 'User is not logged in' },
});

const ITEMS = messageDescriptorMap({
  profile: { id: 'requestToVanishDialog.item.profile', defaultMessage: 'Your profile and metadata' },
  posts: { id: 'requestToVanishDialog.item.posts', defaultMessage: 'All posts, replies, and reactions' },
  messages: { id: 'requestToVanishDialog.item.messages', defaultMessage: 'Direct messages' },
  settings: { id: 'requestToVanishDialog.item.settings', defaultMessage: 'Follow lists and settings' },
  other: { id: 'requestToVanishDialog.item.other', defaultMessage: 'All other events submitted to the network' },
});
const ITEM_NAMES = Object.keys(ITEMS) as (keyof typeof ITEMS)[];

const emphasis = (parts: ReactNode) => <em className="font-semibold text-destructive not-italic">{parts}</em>;

export interface RequestToVanishDialogProps {
  readonly onClose: () => void;
}

/** Enough time to read the result before the logout replaces it. */
const READING_MS = 5_000;

/** Open while it is mounted. The user must confirm each consequence. */
export function RequestToVanishDialog({ onClose }: RequestToVanishDialogProps) {
  const { formatMessage, locale } = useAppIntl();
  const [confirmed, setConfirmed] = useState<readonly string[]>([]);
  const { nostr } = useNostr();
  const vanishing = useRequestToVanish();
  const [request, setRequest] = useState<SentRequest>();
  const asking = useMutation({
    networkMode: 'always',
    mutationFn: async (sent: VanishRequest) => withLogout(await askMissing(nostr, sent)),
  });
  const close = () => {
    if (!vanishing.isPending) onClose();
  };
  const note = (sent: SentRequest) => {
    setRequest(sent);
    if (sent.missing.length === 0) void sleep(READING_MS).then(sent.leave);
  };
  const vanish = () =>
    vanishing.mutate(undefined, {
      onSuccess: note,
      onError: () =>
        toast({
          variant: 'destructive',
          title: formatMessage(MESSAGES.failedTitle),
          description: formatMessage(MESSAGES.failedDescription),
        }),
    });
  if (request) {
    const { leave, missing } = request;
    const isWhole = missing.length === 0;
    const relays = new Intl.ListFormat(locale, { type: 'conjunction' }).format(missing.map(displayHost));
    return (
      <AlertDialog open onOpenChange={isWhole ? leave : undefined}>
        <AlertDialogContent>
          <AlertDialogHeader>
            <AlertDialogTitle>
              {formatMessage(isWhole ? MESSAGES.deletedTitle : MESSAGES.missingTitle)}
            </AlertDialogTitle>
            <AlertDialogDescription>
              {formatMessage(isWhole ? MESSAGES.deletedDescription : MESSAGES.missingDescription, { relays })}
            </AlertDialogDescription>
          </AlertDialogHeader>
          <AlertDialogFooter>
            <Button variant={isWhole ? 'primary' : 'secondary'} disabled={asking.isPending} onClick={leave}>
              {formatMessage(MESSAGES.logOut)}
            </Button>
            {!isWhole && (
              <Button
                variant="primary"
                busy={asking.isPending}
                onClick={() => asking.mutate(request, { onSuccess: note })}
              >
                {formatMessage(COMMON_MESSAGES.tryAgain)}
              </Button>
            )}
          </AlertDialogFooter>
        </AlertDialogContent>
      </AlertDialog>
    );
  }
  return (
    <AlertDialog open onOpenChange={(isOpen) => !isOpen && close()}>
      <AlertDialogContent>
        <AlertDialogHeader>
          <ToneTile tone="destructive">
            <Trash2 />
          </ToneTile>
          <AlertDialogTitle>{formatMessage(MESSAGES.title)}</AlertDialogTitle>
          <AlertDialogDescription>
            <AppMessage
              id="requestToVanishDialog.description"
              defaultMessage="This will <em>permanently delete your data</em>. Check each box to confirm you understand what will be removed:"
              values={{ em: emphasis }}
            />
          </AlertDialogDescription>
        </AlertDialogHeader>
        <div className="grid gap-1">
          {ITEM_NAMES.map((name) => (
            <label key={name} className="flex min-h-9 items-center gap-3 touch:min-h-11">
              <Checkbox
                checked={confirmed.includes(name)}
                onCheckedChange={(isChecked) =>
                  setConfirmed(isChecked ? [...confirmed, name] : confirmed.filter((other) => other !== name))
                }
              />
              {formatMessage(ITEMS[name])}
            </label>
          ))}
        </div>
        <p className="text-sm text-muted-foreground">
          <AppMessage
            id="requestToVanishDialog.irreversible"
            defaultMessage="This action is <em>irreversible</em>. Your account cannot be recovered after deletion. You will be logged out immediately."
            values={{ em: emphasis }}
          />
        </p>
        <AlertDialogFooter>
          <AlertDialogCancel disabled={vanishing.isPending}>{formatMessage(COMMON_MESSAGES.cancel)}</AlertDialogCancel>
          <Button
            variant="destructive"
            disabled={confirmed.length < ITEM_NAMES.length}
            busy={vanishing.isPending}
            onClick={vanish}
          >
            {formatMessage(vanishing.isPending ? MESSAGES.deleting : MESSAGES.deleteAccount)}
          </Button>
        </AlertDialogFooter>
      </AlertDialogContent>
    </AlertDialog>
  );
}

interface SentRequest extends VanishRequest {
  /** Logs out. */
  readonly leave: () => void;
}

/**
 * Once all relays have accepted the request, the logout also happens if the page is closed first. Until then the user can
 * try again.
 */
async function withLogout(request: VanishRequest): Promise<SentRequest> {
  const isDone = request.missing.length === 0;
  const leave = isDone ? await noteLogout().catch(() => logOut) : logOut; // Without the note, it only happens here.
  return { ...request, leave: once(() => void leave()) };
}

function useRequestToVanish() {
  const { user } = useCurrentUser();
  const { nostr } = useNostr();
  const settings = useSettings(RELAY_SETTINGS);
  const servers = useUserGroupList().data?.servers ?? [];
  return useMutation({
    networkMode: 'always',
    mutationFn: async () => {
      if (!user) throw new Error(translate(MESSAGES.notLoggedIn));
      const written = [...allAccountRelays(settings, user.pubkey), ...selfStateRelays(settings, user.pubkey)];
      const { appRelays, dmRelays } = settings;
      return withLogout(await requestToVanish(nostr, user, [...written, ...servers, ...appRelays, ...dmRelays]));
    },
  });
}
