import { useQueryClient } from '@tanstack/react-query';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { publishToAllRelays } from '#src/core/publish/publish-to-all-relays.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ReportReaders } from '#src/chat/timeline/panels/report/report.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { wrapReport } from './seal-report.ts';

const MESSAGES = messageDescriptorMap({
  audience: { id: 'report.audience.tavrine', defaultMessage: "Only this community's moderators can read it." },
  unreachable: { id: 'useSendReport.unreachable', defaultMessage: "Couldn't reach this community's relays." },
});

/** The reports to a community's moderators. */
export const communityReportsKey = (communityId: string) => ['tavrine', 'reports', communityId] as const;

/** Sends reports encrypted for the community's staff. Returns 'nobody' if the community has no staff key. */
export function useStaffReports(community: Community | undefined): ReportReaders | 'nobody' {
  const { formatMessage } = useAppIntl();
  const { nostr } = useNostr();
  const { user } = useCurrentUser();
  const queryClient = useQueryClient();
  if (!community?.controlPk || !user) return 'nobody';
  const { controlPk, idHex, relays } = community;
  return {
    audience: formatMessage(MESSAGES.audience),
    async sendReport(report) {
      const wrap = await wrapReport(report, controlPk, user);
      await publishToAllRelays(nostr, relays, wrap, formatMessage(MESSAGES.unreachable));
      void queryClient.invalidateQueries({ queryKey: communityReportsKey(idHex) });
    },
  };
}
