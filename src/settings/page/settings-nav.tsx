import { UserRound } from 'lucide-react';
import { AccountAvatar, AccountName } from '#src/accounts/login/account-avatar.tsx';
import { useLoggedInAccounts } from '#src/accounts/login/use-logged-in-accounts.ts';
import { shortNpub } from '#src/core/nostr/nip19.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SarvikCrest } from '#src/shell/ui/brand/crest.tsx';
import { wayTo } from '#src/shell/ui/parts/lazy-part.tsx';
import { SettingsIcon } from '#src/shell/ui/settings/settings-icon.tsx';
import type { SettingsPaneId } from '#src/shell/ui/settings/settings-targets.ts';
import { Skeleton } from '#src/shell/ui/status/skeleton.tsx';
import { InstallEntry } from './install-entry.tsx';
import { NavEntry } from './nav-entry.tsx';
import type { SettingsCatalog } from './settings-catalog.tsx';
import { useInstallPrompt } from './use-install-prompt.ts';

const MESSAGES = messageDescriptorMap({
  setName: { id: 'settingsPage.profileCard.setName', defaultMessage: 'Set your name' },
  logIn: { id: 'settingsPage.profileCard.logIn', defaultMessage: 'Log in or sign up' },
  loggedOutHint: {
    id: 'settingsPage.profileCard.loggedOutHint',
    defaultMessage: 'Sync your settings and join communities',
  },
});

export interface SettingsNavProps extends Pick<SettingsCatalog, 'groups'> {
  /** For the list next to a pane: smaller, and marks the open pane. */
  readonly compact: boolean;
  readonly active?: SettingsPaneId | undefined;
  /** The pane that the profile card opens. */
  readonly home: SettingsPaneId;
  readonly onOpen: (pane: SettingsPaneId) => void;
}

export function SettingsNav({ groups, home, compact, active, onOpen }: SettingsNavProps) {
  const { formatMessage } = useAppIntl();
  const { canInstall, needsManualInstall } = useInstallPrompt();
  const currentIf = (isCurrent: boolean) => (isCurrent ? 'page' : undefined);
  return (
    <nav aria-label={formatMessage(COMMON_MESSAGES.settings)}>
      <ProfileCard {...{ home, compact, active, onOpen }} />
      {groups.map((group, index) => (
        <ul key={group[0]?.id} className="grid grid-cols-1 border-b border-line py-1.5 last-of-type:border-b-0">
          {index === groups.length - 1 && (canInstall || needsManualInstall) && (
            <li>
              <InstallEntry compact={compact} />
            </li>
          )}
          {group.map(({ id, title, icon, tone, summary, Content }) => (
            <li key={id}>
              <NavEntry
                {...{ compact, icon, tone, summary }}
                title={formatMessage(title)}
                data-pane={id}
                aria-current={currentIf(id === active)}
                onClick={() => onOpen(id)}
                {...wayTo(Content)}
              />
            </li>
          ))}
        </ul>
      ))}
      {!compact && (
        <div aria-hidden className="flex items-center gap-4 py-6 text-muted-foreground opacity-60">
          <span className="h-px flex-1 bg-line" />
          <SarvikCrest size={28} />
          <span className="h-px flex-1 bg-line" />
        </div>
      )}
    </nav>
  );
}

/** The signed-in account, with a link to its profile. */
function ProfileCard({ home, compact, active, onOpen }: Omit<SettingsNavProps, 'groups'>) {
  const { formatMessage } = useAppIntl();
  const { currentUser, isLoading } = useLoggedInAccounts();
  if (!currentUser) {
    return (
      <NavEntry
        compact={compact}
        avatar={<SettingsIcon icon={<UserRound />} className="size-9" />}
        title={formatMessage(MESSAGES.logIn)}
        summary={formatMessage(MESSAGES.loggedOutHint)}
        className="mb-1.5"
        onClick={() => onOpen(home)}
      />
    );
  }
  const { metadata, pubkey } = currentUser;
  const hasName = Boolean(metadata?.name || metadata?.display_name);
  const name = hasName ? <AccountName account={currentUser} /> : formatMessage(MESSAGES.setName);
  return (
    <NavEntry
      compact={compact}
      data-pane="profile"
      aria-current={active === 'profile' ? 'page' : undefined}
      avatar={
        <span className="relative flex">
          <AccountAvatar account={currentUser} className={compact ? 'size-9' : 'size-11'} />
          {!hasName && !isLoading && (
            <span className="absolute -end-0.5 -top-0.5 size-2 rounded-full bg-primary ring-2 ring-chrome" />
          )}
        </span>
      }
      title={!hasName && isLoading ? <Skeleton className="h-4 w-24" /> : name}
      summary={shortNpub(pubkey)}
      summaryClass="font-mono text-xs"
      className="mb-1.5"
      onClick={() => onOpen(home)}
    />
  );
}
