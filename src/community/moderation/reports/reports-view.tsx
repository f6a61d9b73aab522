import { useQuery } from '@tanstack/react-query';
import { CloudAlert, Flag, UserRound } from 'lucide-react';
import { parsePubkey } from '#src/core/contracts/ids.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { formatDateTime } from '#src/core/time-format.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { CollapsibleContent } from '#src/chat/render/content/collapsible-content.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { ShortAge } from '#src/chat/timeline/message/row/short-age.tsx';
import { reportTargetOf } from '#src/chat/timeline/panels/report/report.ts';
import { controlKeyForCommunity } from '#src/community/protocol/editions/control-write-keys.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { type CommunityReport, loadCommunityReports } from './load-community-reports.ts';
import { useWasMember } from '../use-was-member.ts';
import { orderReports } from './order-reports.ts';
import { reportReasonLabel } from './report-reason-label.ts';
import { communityReportsKey } from './use-staff-reports.ts';

const MESSAGES = messageDescriptorMap({
  description: {
    id: 'reportsView.description',
    defaultMessage: "Reports members sent to this community's moderators. Only moderators can read them.",
  },
  loading: { id: 'reportsView.loading', defaultMessage: 'Loading reports…' },
  empty: { id: 'reportsView.empty', defaultMessage: 'No reports.' },
  failed: { id: 'reportsView.failed', defaultMessage: "Couldn't load the reports. OSTREL keeps trying." },
  reportedBy: { id: 'reportsView.reportedBy', defaultMessage: 'Reported by {name} · {ago}' },
  unknown: { id: 'reportsView.unknown', defaultMessage: 'Unknown' },
});

const FRESH_MS = 30_000;
const POLL_MS = 60_000;

function useCommunityReports(community: Community | undefined) {
  const { nostr } = useNostr();
  return useQuery<readonly CommunityReport[]>({
    queryKey: [...communityReportsKey(community?.idHex ?? ''), community?.controlPk],
    queryFn: async ({ signal }) => (community ? loadCommunityReports(nostr, community, signal) : []),
    enabled: community?.controlPk !== undefined && controlKeyForCommunity(community) !== undefined,
    staleTime: FRESH_MS,
    refetchInterval: POLL_MS,
    retry: false,
  });
}

/** The reports to staff. Read-only. */
export function ReportsView() {
  const { formatMessage } = useAppIntl();
  const { community, members } = useCommunityPage();
  const { data = [], isLoading, isLoadingError } = useCommunityReports(community);
  const present = new Set<string>(members);
  const counting = data.filter(({ isForFormerKey, reporter }) => !isForFormerKey || present.has(reporter));
  const reports = orderReports(counting, useWasMember());
  return (
    <>
      <p className="mb-4 text-sm text-muted-foreground">{formatMessage(MESSAGES.description)}</p>
      {isLoading && <EmptyState icon={<Spinner />}>{formatMessage(MESSAGES.loading)}</EmptyState>}
      {isLoadingError && <EmptyState icon={<CloudAlert />}>{formatMessage(MESSAGES.failed)}</EmptyState>}
      {!isLoading && !isLoadingError && reports.length === 0 && (
        <EmptyState icon={<Flag />}>{formatMessage(MESSAGES.empty)}</EmptyState>
      )}
      <div>
        <RowBlocks items={reports} rowHeight="8rem" rowsStay>
          {(report) => (
            <li key={report.wrapId} className="pb-3">
              <ReportCard report={report} />
            </li>
          )}
        </RowBlocks>
      </div>
    </>
  );
}

/** The original message is clipped to fewer characters by its number of lines. */
const MAX_QUOTE_LENGTH = 2_000;
/** Longer comments are collapsed, and rendered whole only when they are expanded. */
const MAX_COMMENT_LENGTH = 1_000;

function ReportCard({ report: { messageText, reporter, rumor } }: { readonly report: CommunityReport }) {
  const { formatMessage } = useAppIntl();
  const { pubkey, reason } = reportTargetOf(rumor);
  const person = parsePubkey(pubkey);
  return (
    <div className="grid grid-cols-1 gap-2 rounded-sm bg-wash px-4 py-3">
      <p className="flex flex-wrap items-center gap-2">
        {person ? <PersonAvatar pubkey={person} className="size-7" /> : <UserRound aria-hidden className="size-7" />}
        <strong>{person ? <UserName pubkey={person} /> : formatMessage(MESSAGES.unknown)}</strong>
        <Pill className="max-w-full text-foreground">
          <span className="truncate">{reportReasonLabel(reason)}</span>
        </Pill>
      </p>
      {messageText && (
        <blockquote className="line-clamp-4 border-s-2 border-line ps-3 text-sm whitespace-pre-wrap wrap-anywhere text-muted-foreground">
          {messageText.slice(0, MAX_QUOTE_LENGTH)}
        </blockquote>
      )}
      {rumor.content && <ReportComment text={rumor.content} />}
      <p className="text-xs text-muted-foreground" data-tip={formatDateTime(rumor.created_at)}>
        <AppMessage
          {...MESSAGES.reportedBy}
          values={{
            name: <UserName key="name" pubkey={reporter} />,
            ago: <ShortAge key="ago" since={rumor.created_at} />,
          }}
        />
      </p>
    </div>
  );
}

function ReportComment({ text }: { readonly text: string }) {
  const draw = (isWhole: boolean) => (
    <p className="whitespace-pre-wrap wrap-anywhere">{isWhole ? text : text.slice(0, MAX_COMMENT_LENGTH)}</p>
  );
  const isCut = text.length > MAX_COMMENT_LENGTH;
  // A few lines fit in any case.
  return isCut || text.split('\n', 9).length > 8 ? (
    <div>
      <CollapsibleContent draw={draw} isCut={isCut} />
    </div>
  ) : (
    draw(true)
  );
}
