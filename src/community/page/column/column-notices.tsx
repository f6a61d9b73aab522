import { CloudOff, KeyRound, X } from 'lucide-react';
import { useContext, useSyncExternalStore } from 'react';
import { legacyControlDismissedKey } from '#src/core/names/storage-keys.ts';
import { useLocalStorage } from '#src/core/use-local-storage.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { OnlyIconsContext } from '#src/shell/ui/panes/only-icons-context.ts';
import { useModeration } from '#src/community/moderation/actions/use-moderation.ts';
import { SuspiciousActivityBanner } from '#src/community/moderation/watchdog/suspicious-activity-banner.tsx';
import type { Community } from '#src/community/protocol/types.ts';
import { isControlHidden, subscribePlaneStatus } from '#src/community/sync/control/planes/plane-status.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useOpenPageDialog } from '#src/community/view/page-dialogs.ts';

const MESSAGES = messageDescriptorMap({
  upgrade: { id: 'legacyControlBanner.label', defaultMessage: 'Upgrade security' },
  dismiss: { id: 'legacyControlBanner.dismiss', defaultMessage: 'Dismiss' },
  mayBeOutdated: {
    id: 'columnNotices.mayBeOutdated',
    defaultMessage: 'Recent changes to this community may be missing.',
  },
});

/** Notices above the channels that need the user's attention. Usually there are none. */
export function ColumnNotices({ onSelect }: { readonly onSelect: () => void }) {
  const { community, isDissolved, me, members, owner } = useCommunityPage();
  const { canRotateKeys } = useModeration(community, members);
  if (!me) return null;
  const hasOldKeys = community !== undefined && !community.controlPk;
  return (
    <>
      {community && !isDissolved && <OutdatedNotice community={community} />}
      <SuspiciousActivityBanner onSelect={onSelect} />
      {hasOldKeys && me === owner && canRotateKeys && !isDissolved && <LegacyControlBanner />}
    </>
  );
}

/** Shown while no relay that shows this account the community's control entries answers. */
function OutdatedNotice({ community }: { readonly community: Community }) {
  const { formatMessage } = useAppIntl();
  const isHidden = useSyncExternalStore(subscribePlaneStatus, () => isControlHidden(community));
  const isIcon = useContext(OnlyIconsContext);
  if (!isHidden) return null;
  const text = formatMessage(MESSAGES.mayBeOutdated);
  return (
    <p
      role="status"
      data-tip={isIcon ? text : undefined}
      className="mt-2 flex items-center gap-2 px-2 text-sm text-muted-foreground"
    >
      <CloudOff className="size-4 flex-none" aria-hidden />
      <span className={isIcon ? 'sr-only' : undefined}>{text}</span>
    </p>
  );
}

/** Lets the owner upgrade a community that has no separate control address for staff. */
function LegacyControlBanner() {
  const { formatMessage } = useAppIntl();
  const openDialog = useOpenPageDialog();
  const { communityId } = useCommunityPage();
  const [dismissed, setDismissed] = useLocalStorage(legacyControlDismissedKey(communityId), 0);
  if (dismissed === 1) return null;
  return (
    <div className="column-wide mt-2 flex items-center rounded-sm bg-warning/12">
      <Button
        variant="ghost"
        icon={<KeyRound />}
        className="min-w-0 flex-1 justify-start"
        onClick={() => openDialog({ kind: 'rotateKeys' })}
      >
        {formatMessage(MESSAGES.upgrade)}
      </Button>
      <IconButton label={formatMessage(MESSAGES.dismiss)} onClick={() => setDismissed(1)}>
        <X />
      </IconButton>
    </div>
  );
}
