import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { REPORT_KIND, reportTagsFor, type ReportReaders } from './report.ts';

const AUDIENCE = messageDescriptor({
  id: 'report.audience.network',
  defaultMessage: 'This report is public. Anyone can read it, including your comment.',
});

/** Public reports, for places where nobody is responsible for them. */
export function usePublicReport(): ReportReaders {
  const { formatMessage } = useAppIntl();
  const { mutateAsync: publish } = useNostrPublish();
  return {
    audience: formatMessage(AUDIENCE),
    async sendReport({ comment, reason, target }) {
      try {
        await publish({ kind: REPORT_KIND, content: comment, tags: reportTagsFor(target, reason) });
      } catch (error) {
        // The report is queued and will be sent automatically. Trying again would send it twice.
        if (!isPublishQueuedError(error)) throw error;
      }
    },
  };
}
