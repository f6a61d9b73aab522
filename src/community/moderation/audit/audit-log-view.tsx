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
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { useControlRumors } from '#src/community/sync/control/use-control-state.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { AuditLogRow, VIEW_JSON } from './audit-log-row.tsx';
import { auditRowOf } from './audit-row.ts';
import { classifyEditionValidity } from './classify-edition-validity.ts';

const MESSAGES = messageDescriptorMap({
  intro: {
    id: 'auditLogView.intro',
    defaultMessage:
      "Every action recorded in this community's control plane, signed by the member who took it. Each row shows whether the fold honored the action in context, and anyone can verify this from raw event access.",
  },
  loading: { id: 'auditLogView.loading', defaultMessage: 'Loading the control plane…' },
  empty: { id: 'auditLogView.empty', defaultMessage: 'No control-plane actions yet.' },
  jsonDescription: {
    id: 'auditLogView.jsonDescription',
    defaultMessage:
      'The raw, unsigned control-plane edition its author signed. The signature is on the seal that carried it, which is stored separately.',
  },
});

/** All that anybody has changed in the community, the latest first. Its texts are made once for a language. */
export const AuditLogView = () => <AuditLog key={useAppIntl().locale} />;

function AuditLog() {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const { data: rumors = [], isLoading } = useControlRumors(community);
  const editions = decodeControlEditions(rumors);
  const validity = classifyEditionValidity(editions, control);
  const sorted = editions.toSorted(
    (a, b) => b.createdAt - a.createdAt || (bytesToHex(a.rumorId) < bytesToHex(b.rumorId) ? 1 : -1),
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
      <RowBlocks items={sorted} rowHeight="4.5rem" rowsDiffer>
        {(edition) => {
          const row = auditRowOf(edition, { community, state: control }, validity);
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
