import { bytesToHex } from '@noble/hashes/utils.js';
import { Braces, ScrollText } from 'lucide-react';
import { useState } from 'react';
import type { Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { DropdownMenuItem } from '#src/shell/ui/menus/dropdown-menu.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { PointMenu, useContextMenuState } from '#src/shell/ui/menus/point-menu.tsx';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { EventJsonDialog } from '#src/chat/timeline/message/menu/event-json-dialog.tsx';
import { useFormerGuestbooks } from '#src/community/admin/guestbook/use-former-guestbooks.ts';
import { useGuestbook } from '#src/community/admin/guestbook/use-guestbook.ts';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { isByMember } from '#src/community/protocol/rules/old-key-rule.ts';
import type { ControlEdition } from '#src/community/protocol/types.ts';
import { useControlRumors } from '#src/community/sync/control/use-control-state.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useGuestbookRules } from '#src/community/view/use-channel-rules.ts';
import { AuditLogRow, VIEW_JSON } from './audit-log-row.tsx';
import { type AuditRow, auditRowOf, isDeed } from './audit-row.ts';
import { classifyEditionValidity, editionsToList } from './classify-edition-validity.ts';
import { keyChangesOf } from './key-changes.ts';

const MESSAGES = messageDescriptorMap({
  intro: {
    id: 'auditLogView.intro',
    defaultMessage:
      'What has been changed in this community, and by whom. Each entry is signed by the person who made it.',
  },
  loading: { id: 'auditLogView.loading', defaultMessage: 'Loading the log…' },
  empty: { id: 'auditLogView.empty', defaultMessage: 'Nothing has been changed yet.' },
  jsonDescription: {
    id: 'auditLogView.jsonDescription',
    defaultMessage: 'The entry as its author wrote it.',
  },
});

/**
 * All changes that members have made to the community, newest first. Remounted when the language changes, because its
 * texts are only created once.
 */
export const AuditLogView = () => <AuditLog key={useAppIntl().locale} />;

const idOf = (entry: ControlEdition | AuditRow): string => ('key' in entry ? entry.key : bytesToHex(entry.rumorId));

function AuditLog() {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const { data: rumors = [], isLoading } = useControlRumors(community);
  const { coalesceOpts, data: guestbook = [] } = useGuestbook(community);
  useFormerGuestbooks(community);
  const editions = decodeControlEditions(rumors);
  const validity = classifyEditionValidity(editions, control);
  const keyChanges = coalesceOpts ? keyChangesOf(guestbook, coalesceOpts) : [];
  const { given } = useGuestbookRules(community);
  const isMember = ({ author }: ControlEdition) =>
    control?.banned.has(author) !== true && (!community || isByMember(community, given)({ author }));
  const sorted = [...editionsToList(editions.filter(isDeed), validity, isMember), ...keyChanges].toSorted(
    (a, b) => b.createdAt - a.createdAt || (idOf(a) < idOf(b) ? 1 : -1),
  );
  const menu = useContextMenuState();
  const [chosen, setChosen] = useState<Rumor>();
  const [viewed, setViewed] = useState<Rumor>();
  if (sorted.length === 0) {
    return (
      <EmptyState icon={isLoading ? <Spinner /> : <ScrollText />}>
        {formatMessage(isLoading ? MESSAGES.loading : MESSAGES.empty)}
      </EmptyState>
    );
  }
  return (
    <>
      <p className="mb-3 text-sm text-muted-foreground">{formatMessage(MESSAGES.intro)}</p>
      <RowBlocks items={sorted} rowHeight="4.5rem" rowsStay>
        {(entry) => {
          const row = 'key' in entry ? entry : auditRowOf(entry, { community, state: control }, validity);
          return (
            <AuditLogRow
              key={row.key}
              row={row}
              onView={() => setViewed(row.rumor)}
              onContextMenu={(event) => {
                setChosen(row.rumor);
                menu.onContextMenu(event);
              }}
            />
          );
        }}
      </RowBlocks>
      <PointMenu menu={menu} className="w-52">
        <DropdownMenuItem onSelect={() => setViewed(chosen)}>
          <Braces />
          {formatMessage(VIEW_JSON)}
        </DropdownMenuItem>
      </PointMenu>
      {viewed && (
        <EventJsonDialog
          source={viewed}
          description={formatMessage(MESSAGES.jsonDescription)}
          onClose={() => setViewed(undefined)}
        />
      )}
    </>
  );
}
