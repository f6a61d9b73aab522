import { UserRoundCheck } from 'lucide-react';
import { useState } from 'react';
import { useUnblockMutation } from '#src/accounts/lists/mutes/use-block-mutations.ts';
import { useMuteList } from '#src/accounts/lists/mutes/use-mute-list.ts';
import { shortNpub } from '#src/core/nostr/nip19.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';

const MESSAGES = messageDescriptorMap({
  footer: {
    id: 'settingsPage.blocked.footer',
    defaultMessage: 'Hidden everywhere in OSTREL. They are never told.',
  },
  loading: { id: 'mutedPeopleSettings.loading', defaultMessage: 'Loading your block list…' },
  empty: { id: 'mutedPeopleSettings.empty', defaultMessage: "You haven't blocked anyone." },
  unreadable: {
    id: 'mutedPeopleSettings.unreadable',
    defaultMessage:
      "Your signer couldn't read your block list, so people you blocked on other devices may be missing here. If the list is too long for your remote signer, log in with a browser extension.",
  },
  unblock: { id: 'mutedPeopleSettings.unblock', defaultMessage: 'Unblock' },
  unblocked: { id: 'mutedPeopleSettings.unblocked', defaultMessage: 'Unblocked' },
  unblockedDescription: {
    id: 'mutedPeopleSettings.unblockedDescription',
    defaultMessage: "You'll see {name} again.",
  },
  unblockFailed: { id: 'mutedPeopleSettings.unblockFailed', defaultMessage: "Couldn't unblock" },
  unblockFailedDescription: {
    id: 'mutedPeopleSettings.unblockFailedDescription',
    defaultMessage: 'Failed to update your block list.',
  },
});

export function MutedPeopleSettings() {
  const { formatMessage } = useAppIntl();
  const { isUnreadable, mutedPubkeys, ready } = useMuteList();
  return (
    <SettingsSection id="muted" footer={formatMessage(MESSAGES.footer)}>
      {!ready && (
        <SettingsRow>
          <Spinner className="size-4" />
          <span role="status">{formatMessage(MESSAGES.loading)}</span>
        </SettingsRow>
      )}
      {isUnreadable && (
        <SettingsRow>
          <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.unreadable)}</p>
        </SettingsRow>
      )}
      {ready && !isUnreadable && mutedPubkeys.size === 0 && (
        <SettingsRow>
          <EmptyState icon={<UserRoundCheck />}>{formatMessage(MESSAGES.empty)}</EmptyState>
        </SettingsRow>
      )}
      {ready && [...mutedPubkeys].toSorted().map((pubkey) => <BlockedPersonRow key={pubkey} pubkey={pubkey} />)}
    </SettingsSection>
  );
}

function BlockedPersonRow({ pubkey }: { readonly pubkey: string }) {
  const { formatMessage } = useAppIntl();
  const name = useDisplayName(pubkey, useAuthor(pubkey).data?.metadata);
  const { mutateAsync: unblock } = useUnblockMutation();
  const [isPending, setIsPending] = useState(false);
  const onUnblock = async () => {
    setIsPending(true);
    try {
      await unblock(pubkey);
      toast({
        title: formatMessage(MESSAGES.unblocked),
        description: formatMessage(MESSAGES.unblockedDescription, { name }),
      });
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.unblockFailed),
        description: (error as Error).message || formatMessage(MESSAGES.unblockFailedDescription),
      });
    }
    setIsPending(false);
  };
  return (
    <SettingsRow>
      <PersonAvatar pubkey={pubkey} className="size-8" />
      <div className="min-w-0 flex-1">
        <p className="name truncate">
          <UserName pubkey={pubkey} name={name} />
        </p>
        <p className="truncate font-mono text-xs text-muted-foreground">{shortNpub(pubkey)}</p>
      </div>
      <Button size="small" busy={isPending} onClick={() => void onUnblock()}>
        {formatMessage(MESSAGES.unblock)}
      </Button>
    </SettingsRow>
  );
}
