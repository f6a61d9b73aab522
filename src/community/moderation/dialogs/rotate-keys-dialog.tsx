import { KeyRound } from 'lucide-react';
import { useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ProgressStatusBar } from '#src/shell/ui/status/progress-status-bar.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { RefoundProgress as Progress } from '#src/community/sync/rekey/types.ts';
import type { KeyChangeRequest } from '../actions/rotate-keys.ts';
import { DOOR_CLOSES } from '../invites/door-closes.ts';
import { ActionDialog } from './action-dialog.tsx';
import { RefoundProgress } from './refound-progress.tsx';
import { useMemberListing } from './use-member-listing.tsx';

const MESSAGES = messageDescriptorMap({
  title: { id: 'rotateKeysDialog.title', defaultMessage: "Change this community's keys?" },
  heading: { id: 'rotateKeysDialog.heading', defaultMessage: 'change keys?' },
  description: {
    id: 'rotateKeysDialog.description',
    defaultMessage:
      'New messages get new keys. Whoever has only the old ones can still read what was written before, and nothing after.',
  },
  upgradeTitle: { id: 'rotateKeysDialog.upgradeTitle', defaultMessage: 'Upgrade security?' },
  upgradeHeading: { id: 'rotateKeysDialog.upgradeHeading', defaultMessage: 'upgrade security?' },
  upgradeDescription: {
    id: 'rotateKeysDialog.upgradeDescription',
    defaultMessage: 'This community uses an older, less secure format. Upgrading gives it new keys.',
  },
  members: {
    id: 'rotateKeysDialog.members',
    defaultMessage:
      '{count, plural, one {# member keeps access. Nobody is removed.} other {# members keep access. Nobody is removed.}}',
  },
  privateChannels: {
    id: 'rotateKeysDialog.privateChannels',
    defaultMessage:
      '{count, plural, one {# private channel gets a new key too.} other {# private channels get new keys too.}}',
  },
  foreignLinks: {
    id: 'rotateKeysDialog.foreignLinks',
    defaultMessage: "Other members' invite links will stop working until they next open the app.",
  },
  linksEnd: {
    id: 'rotateKeysDialog.linksEnd',
    defaultMessage:
      "This locks out whoever was banned. All invite links made until now stop working, so that they can't come back.",
  },
  newNames: {
    id: 'rotateKeysDialog.newNames',
    defaultMessage:
      'Whoever has joined since the ban keeps access, and that may be the banned person under another name. Look at the newest members first.',
  },
  error: { id: 'rotateKeysDialog.error', defaultMessage: "Couldn't change the keys." },
  stuck: {
    id: 'rotateKeysDialog.slowResumes',
    defaultMessage:
      'This is taking longer than expected. A relay or your signer may be slow or offline. You can close this: what has begun is finished the next time you open the community.',
  },
  stuckBefore: {
    id: 'rotateKeysDialog.slowBefore',
    defaultMessage:
      'This is taking longer than expected. A relay or your signer may be slow or offline. Nothing has changed yet, and if you close the app now, the old keys stay.',
  },
  confirm: { id: 'rotateKeysDialog.confirm', defaultMessage: 'Change keys' },
  rotating: { id: 'rotateKeysDialog.rotating', defaultMessage: 'Changing' },
  upgradeConfirm: { id: 'rotateKeysDialog.upgradeConfirm', defaultMessage: 'Upgrade' },
  upgrading: { id: 'rotateKeysDialog.upgrading', defaultMessage: 'Upgrading' },
});

export interface RotateKeysDialogProps {
  readonly memberCount: number;
  readonly privateChannelCount: number;
  /** Whether others have invite links, which stop working until their devices update them. */
  readonly strandsForeignLinks: boolean;
  /** Whether it locks out people who may have rejoined in the meantime. */
  readonly locksOut?: boolean;
  /** Whether it locks anyone out and thereby ends all invite links. */
  readonly endsLinks?: boolean;
  /** Whether one of those is the invite link that is open to everyone. */
  readonly closesDoor?: boolean;
  /** Whether the community still uses the older kind of keys. */
  readonly isUpgrade?: boolean;
  readonly onClose: () => void;
  readonly onConfirm: (request: KeyChangeRequest) => Promise<void>;
}

/** Closing the dialog doesn't stop the change. */
export function RotateKeysDialog({
  closesDoor = false,
  endsLinks = false,
  isUpgrade = false,
  locksOut = false,
  memberCount,
  onClose,
  onConfirm,
  privateChannelCount,
  strandsForeignLinks,
}: RotateKeysDialogProps) {
  const { formatMessage } = useAppIntl();
  const { error, isRunning, isStuck, run } = useRun(formatMessage(MESSAGES.error));
  const [progress, setProgress] = useState<Progress>();
  const isListing = isRunning && progress === undefined;
  const listing = useMemberListing(isListing);
  const confirm = async () => {
    setProgress(undefined);
    if ((await run(() => onConfirm({ listing: listing.begin(), onProgress: setProgress }))) === undefined) onClose();
  };
  const [idle, busy] = isUpgrade
    ? [MESSAGES.upgradeConfirm, MESSAGES.upgrading]
    : [MESSAGES.confirm, MESSAGES.rotating];
  return (
    <ActionDialog
      tone="warning"
      icon={<KeyRound />}
      title={formatMessage(isUpgrade ? MESSAGES.upgradeTitle : MESSAGES.title)}
      heading={formatMessage(isUpgrade ? MESSAGES.upgradeHeading : MESSAGES.heading)}
      description={formatMessage(isUpgrade ? MESSAGES.upgradeDescription : MESSAGES.description)}
      confirmLabel={formatMessage(isRunning ? busy : idle)}
      error={error}
      isRunning={isRunning}
      isDone={isStuck}
      isCloseDisabled={isRunning && !isStuck}
      onClose={onClose}
      onConfirm={() => void confirm()}
    >
      {!isUpgrade && (
        <ul className="list-disc space-y-1 ps-5 text-sm text-muted-foreground">
          <li>{formatMessage(MESSAGES.members, { count: memberCount })}</li>
          {privateChannelCount > 0 && (
            <li>{formatMessage(MESSAGES.privateChannels, { count: privateChannelCount })}</li>
          )}
        </ul>
      )}
      {strandsForeignLinks && <p className="text-sm text-destructive">{formatMessage(MESSAGES.foreignLinks)}</p>}
      {locksOut && <p className="text-sm text-destructive">{formatMessage(MESSAGES.newNames)}</p>}
      {endsLinks && <p className="text-sm text-destructive">{formatMessage(MESSAGES.linksEnd)}</p>}
      {closesDoor && <p className="text-sm text-destructive">{formatMessage(DOOR_CLOSES)}</p>}
      {isListing && <ProgressStatusBar label={listing.step} />}
      {isRunning && !isListing && <RefoundProgress progress={progress} />}
      {listing.offer}
      {isStuck && !listing.offer && (
        <p className="text-sm text-warning">
          {formatMessage(hasBegun(progress) ? MESSAGES.stuck : MESSAGES.stuckBefore)}
        </p>
      )}
    </ActionDialog>
  );
}

/** Until these steps are complete, nothing has been published, and a restart wouldn't continue the change. */
const PREPARING: readonly Progress['step'][] = ['reading', 'encrypting', 'carrying'];
const hasBegun = (progress: Progress | undefined): boolean =>
  progress !== undefined && !PREPARING.includes(progress.step);
