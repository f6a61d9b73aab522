import { ScrollText } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { EmptyState } from '#src/shell/ui/empty-state.tsx';
import { Spinner } from '#src/shell/ui/spinner.tsx';
import { decodeControlEditions } from '#src/community/protocol/editions/opened-editions.ts';
import { useControlRumors } from '#src/community/sync/control/use-control-state.ts';
import { useCommunityPage } from '#src/community/sync/view/community-page.ts';
import { AuditLogRow } from './audit-log-row.tsx';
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
});

/** All that anybody has changed in the community, the latest first. Its texts are made once for a language. */
export const AuditLogView = () => <AuditLog key={useAppIntl().locale} />;

function AuditLog() {
  const { formatMessage } = useAppIntl();
  const { community, control } = useCommunityPage();
  const { data: rumors = [], isLoading } = useControlRumors(community);
  const editions = decodeControlEditions(rumors);
  const validity = classifyEditionValidity(editions, control);
  const rows = editions
    .map((edition) => auditRowOf(edition, control, validity))
    .toSorted((a, b) => b.createdAt - a.createdAt || (a.key < b.key ? 1 : -1));
  if (rows.length === 0) {
    return (
      <EmptyState icon={isLoading ? <Spinner /> : <ScrollText />}>
        {formatMessage(isLoading ? MESSAGES.loading : MESSAGES.empty)}
      </EmptyState>
    );
  }
  return (
    <>
      <p className="mb-3 text-sm text-muted-foreground">{formatMessage(MESSAGES.intro)}</p>
      <ol className="grid gap-1">
        {rows.map((row) => (
          <AuditLogRow key={row.key} row={row} />
        ))}
      </ol>
    </>
  );
}
