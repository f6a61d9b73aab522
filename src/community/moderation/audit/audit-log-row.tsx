import { Braces } from 'lucide-react';
import type { MouseEvent } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { formatDateTime, toIsoTimestamp } from '#src/core/time-format.ts';
import { messageDescriptor, messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import type { AuditRow } from './audit-row.ts';
import type { EditionValidity } from './classify-edition-validity.ts';

const MESSAGES = messageDescriptorMap({
  ownerBadge: { id: 'auditLogView.ownerBadge', defaultMessage: 'Owner' },
  ownerTag: { id: 'auditLogView.ownerTag', defaultMessage: 'owner' },
});
const VALIDITY = messageDescriptorMap({
  applied: { id: 'auditLogView.validity.applied', defaultMessage: 'Applied' },
  appliedHint: {
    id: 'auditLogView.validity.appliedHint',
    defaultMessage: 'This is how it is now.',
  },
  superseded: { id: 'auditLogView.validity.superseded', defaultMessage: 'Changed since' },
  supersededHint: {
    id: 'auditLogView.validity.supersededHint',
    defaultMessage: 'This held until somebody changed it again.',
  },
  notApplied: { id: 'auditLogView.validity.notApplied', defaultMessage: 'Not applied' },
  notAppliedHint: {
    id: 'auditLogView.validity.notAppliedHint',
    defaultMessage:
      "This never took effect: they weren't allowed to, or somebody else changed the same thing at the same time.",
  },
});

export const VIEW_JSON = messageDescriptor({
  id: 'auditLogView.viewEventJson',
  defaultMessage: 'Technical details',
});

interface AuditLogRowProps {
  readonly row: AuditRow;
  readonly onContextMenu: (event: MouseEvent) => void;
  readonly onView: () => void;
}

export function AuditLogRow({ onContextMenu, onView, row }: AuditLogRowProps) {
  const { formatMessage } = useAppIntl();
  const { owner } = useCommunityPage();
  const { action, author, createdAt, details, targets, validity } = row;
  return (
    // The button inside does the same for keyboard users.
    // oxlint-disable-next-line jsx-a11y/no-noninteractive-element-interactions
    <li
      className="group/row -mx-2 flex gap-3 rounded-sm px-2 py-2 hover:bg-wash"
      data-held-menu=""
      onContextMenu={onContextMenu}
    >
      <PersonAvatar pubkey={author} className="mt-0.5 size-8" />
      <div className="min-w-0 flex-1">
        <p className="flex flex-wrap items-center gap-x-1.5 gap-y-1 wrap-anywhere">
          <strong>
            <UserName pubkey={author} />
          </strong>
          {author === owner && <Pill>{formatMessage(MESSAGES.ownerBadge)}</Pill>}
          <span>{action}</span>
          {targets.map((target) => (
            <AuditMemberChip key={target} pubkey={target} />
          ))}
        </p>
        {details.map((detail) => (
          <p key={detail} className="text-sm wrap-anywhere text-muted-foreground">
            {detail}
          </p>
        ))}
      </div>
      <IconButton
        label={formatMessage(VIEW_JSON)}
        className="size-7 opacity-0 group-hover/row:opacity-100 focus-visible:opacity-100 touch:hidden"
        onClick={onView}
      >
        <Braces className="size-4" />
      </IconButton>
      <div className="flex flex-none flex-col items-end">
        <time
          dateTime={toIsoTimestamp(createdAt)}
          data-tip={formatDateTime(createdAt)}
          className="text-xs leading-5 text-muted-foreground"
        >
          <ShortAge since={createdAt} />
        </time>
        <ValidityBadge validity={validity} />
      </div>
    </li>
  );
}

function AuditMemberChip({ pubkey }: { readonly pubkey: Pubkey }) {
  const { formatMessage } = useAppIntl();
  const { owner } = useCommunityPage();
  return (
    <Pill className="max-w-full">
      <span className="truncate">
        <UserName pubkey={pubkey} />
      </span>
      {pubkey === owner && <span className="ms-1 opacity-70">{formatMessage(MESSAGES.ownerTag)}</span>}
    </Pill>
  );
}

/** Shows whether the change is in force. */
function ValidityBadge({ validity }: { readonly validity: EditionValidity }) {
  const { formatMessage } = useAppIntl();
  if (validity === 'unknown') return null;
  const [label, hint, classes] = {
    current: [VALIDITY.applied, VALIDITY.appliedHint, 'text-success'],
    superseded: [VALIDITY.superseded, VALIDITY.supersededHint, 'text-muted-foreground'],
    dropped: [VALIDITY.notApplied, VALIDITY.notAppliedHint, 'hatch rounded-s-none ps-2.5 text-error'],
  }[validity] as [typeof VALIDITY.applied, typeof VALIDITY.appliedHint, string];
  return (
    <Pill data-tip={formatMessage(hint)} className={classes}>
      {formatMessage(label)}
    </Pill>
  );
}
