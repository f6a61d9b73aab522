// The choice whose shared content Discover shows.
import { Globe, Info, User, Users } from 'lucide-react';
import { useContext, useState, type ReactNode } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { SegmentedChoice } from '#src/shell/ui/inputs/segmented-choice.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import type { DiscoverScope } from '#src/community/admin/listings/curation/use-discover-authors.ts';
import { useDiscoverCuration } from '#src/community/admin/listings/curation/use-discover-curation.ts';

const SCOPES = messageDescriptorMap({
  you: { id: 'discoverPage.scope.you', defaultMessage: 'You' },
  friends: { id: 'discoverPage.scope.friends', defaultMessage: 'Friends' },
  network: { id: 'discoverPage.scope.network', defaultMessage: 'Network' },
});
const ICONS: Readonly<Record<DiscoverScope, ReactNode>> = {
  you: <User />,
  friends: <Users />,
  network: <Globe />,
};
const SCOPE_IDS: readonly DiscoverScope[] = ['you', 'friends', 'network'];

export const HINTS = messageDescriptorMap({
  you: { id: 'discoverPage.hint.you', defaultMessage: "Showing only what you've shared." },
  friends: {
    id: 'discoverPage.hint.followed',
    defaultMessage: 'Showing only what you and people you follow have shared.',
  },
  everyone: {
    id: 'discoverPage.hint.everyone',
    defaultMessage: "Showing anyone's picks, unfiltered, on this device.",
  },
  networkCurated: {
    id: 'discoverPage.hint.networkCurated',
    defaultMessage:
      'Showing picks from a curated list, from people you follow, and from people they follow. Nothing from anyone else is shown.',
  },
  network: {
    id: 'discoverPage.hint.network',
    defaultMessage:
      'Showing picks from people you follow and from people they follow. Nothing from anyone else is shown.',
  },
  curatedSignedOut: {
    id: 'discoverPage.hint.curatedSignedOut',
    defaultMessage: 'Showing picks from a curated list. Sign in to also see what people you follow have shared.',
  },
  signedOut: { id: 'discoverPage.hint.signedOut', defaultMessage: 'Sign in to see picks from people you follow.' },
});

const MESSAGES = messageDescriptorMap({
  whatItShows: { id: 'discoverPage.whatDiscoverShows', defaultMessage: 'What Discover shows' },
  settings: { id: 'discoverPage.discoverSettings', defaultMessage: 'Discover settings' },
  showingFrom: { id: 'discoverPage.showingContentFrom', defaultMessage: 'Showing content from: {scope}' },
  showFrom: { id: 'discoverPage.showContentFrom', defaultMessage: 'Show content from' },
});

interface ScopeProps {
  readonly scope: DiscoverScope;
  readonly onChange: (scope: DiscoverScope) => void;
}

export function ScopeTabs({ scope, onChange }: ScopeProps) {
  const { formatMessage } = useAppIntl();
  const tabs = SCOPE_IDS.map((id) => ({ id, icon: ICONS[id], label: formatMessage(SCOPES[id]) }));
  return <PillTabs tabs={tabs} value={scope} onChange={onChange} labels="always" />;
}

/** Explains the current scope, which is chosen elsewhere. */
export function ScopeInfo({ scope }: Pick<ScopeProps, 'scope'>) {
  const label = useAppIntl().formatMessage(MESSAGES.whatItShows);
  return (
    <ScopePopover label={label} icon={<Info />} scope={scope}>
      {null}
    </ScopePopover>
  );
}

/** Chooses and explains the scope, if there is no room for tabs. */
export function ScopeMenu({ scope, onChange }: ScopeProps) {
  const { formatMessage } = useAppIntl();
  const isSignedIn = useCurrentUser().user !== undefined;
  if (!isSignedIn) return <ScopeInfo scope={scope} />;
  return (
    <ScopePopover
      label={formatMessage(MESSAGES.showingFrom, { scope: formatMessage(SCOPES[scope]) })}
      icon={ICONS[scope]}
      scope={scope}
    >
      {(close) => (
        <>
          <p aria-hidden className="caps text-2xs text-muted-foreground">
            {formatMessage(MESSAGES.showFrom)}
          </p>
          <SegmentedChoice
            label={formatMessage(MESSAGES.showFrom)}
            options={SCOPE_IDS.map((value) => ({ value, label: formatMessage(SCOPES[value]) }))}
            value={scope}
            onChange={(next) => {
              onChange(next);
              close();
            }}
          />
        </>
      )}
    </ScopePopover>
  );
}

interface ScopePopoverProps extends Pick<ScopeProps, 'scope'> {
  readonly label: string;
  readonly icon: ReactNode;
  readonly children: ((close: () => void) => ReactNode) | null;
}

function ScopePopover({ children, icon, label, scope }: ScopePopoverProps) {
  const { formatMessage } = useAppIntl();
  const settings = useContext(SettingsOverlayContext);
  const [isOpen, setOpen] = useState(false);
  const hint = useScopeHint(scope);
  const close = () => setOpen(false);
  const showSettings = () => {
    close();
    settings.show('discover');
  };
  return (
    <Popover open={isOpen} onOpenChange={setOpen}>
      <PopoverTrigger asChild>
        <IconButton label={label}>{icon}</IconButton>
      </PopoverTrigger>
      <PopoverContent align="end" aria-label={label} className="grid w-72 gap-3 p-3 text-sm">
        {children?.(close)}
        <p>{formatMessage(hint)}</p>
        {scope === 'network' && (
          <Button size="small" onClick={showSettings}>
            {formatMessage(MESSAGES.settings)}
          </Button>
        )}
      </PopoverContent>
    </Popover>
  );
}

function useScopeHint(scope: DiscoverScope) {
  const isSignedIn = useCurrentUser().user !== undefined;
  const { everyone, sources } = useDiscoverCuration();
  if (scope !== 'network') return HINTS[scope];
  if (everyone) return HINTS.everyone;
  const isCurated = sources.length > 0;
  if (isSignedIn) return isCurated ? HINTS.networkCurated : HINTS.network;
  return isCurated ? HINTS.curatedSignedOut : HINTS.signedOut;
}
