import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { REPORT_KIND, reportTagsFor, type ReportReaders } from '#src/chat/timeline/panels/report/report.ts';
import { useGroupWrite } from './use-group-write.ts';

const AUDIENCE = messageDescriptor({
  id: 'report.audience.nip29',
  defaultMessage: "Sent to this server's moderators.",
});

/** Reports in a group are only sent to its relay. */
export function useGroupReports(relayUrl: RelayUrl, groupId: string): ReportReaders {
  const { formatMessage } = useAppIntl();
  const write = useGroupWrite(relayUrl);
  return {
    audience: formatMessage(AUDIENCE),
    async sendReport({ comment, reason, target }) {
      const tags = [['h', groupId], ...reportTagsFor(target, reason)];
      await write({ kind: REPORT_KIND, content: comment, tags });
    },
  };
}
