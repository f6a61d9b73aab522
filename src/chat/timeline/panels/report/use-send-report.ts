import { useMutation, useQueryClient } from '@tanstack/react-query';
import { useContext } from 'react';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { communityReportsKey } from '#src/core/names/later-query-keys.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostrPublish } from '#src/core/publish/use-nostr-publish.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { publishToAnyRelay } from '#src/core/relay/publish-to-any-relay.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { REPORT_KIND, reportTagsFor, type ReportDestination, type ReportReason, type ReportTarget } from './report.ts';
import { wrapReport } from './seal-report.ts';

const MESSAGES = messageDescriptorMap({
  signIn: { id: 'useSendReport.signIn', defaultMessage: 'Sign in to report.' },
  unreachable: { id: 'useSendReport.unreachable', defaultMessage: "Couldn't reach this community's relays." },
});

export interface SentReport {
  readonly destination: ReportDestination;
  readonly target: ReportTarget;
  readonly reason: ReportReason;
  readonly comment: string;
}

export function useSendReport() {
  const { nostr } = useNostr();
  const { user } = useContext(CurrentUserContext);
  const queryClient = useQueryClient();
  const { mutateAsync: publish } = useNostrPublish();
  return useMutation({
    networkMode: 'always',
    async mutationFn(report: SentReport): Promise<void> {
      if (!user) throw new Error(translate(MESSAGES.signIn));
      const { comment, destination, reason, target } = report;
      if (destination.kind === 'tavrine') {
        const wrap = await wrapReport(report, destination.controlPk, user);
        await publishToAnyRelay(nostr, destination.relays, wrap, translate(MESSAGES.unreachable));
        void queryClient.invalidateQueries({ queryKey: communityReportsKey(destination.communityIdHex) });
        return;
      }
      const tags = reportTagsFor(target, reason);
      const request =
        destination.kind === 'nip29'
          ? { tags: [['h', destination.groupId], ...tags], relay: destination.relayUrl }
          : { tags };
      try {
        await publish({ kind: REPORT_KIND, content: comment, ...request });
      } catch (error) {
        // It goes out by itself as soon as it can. Another try would send it twice.
        if (!isPublishQueuedError(error)) throw error;
      }
    },
  });
}
