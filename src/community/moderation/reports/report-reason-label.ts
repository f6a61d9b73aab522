import { translate } from '#src/i18n/translate.ts';
import { REPORT_REASONS } from '#src/chat/timeline/panels/report/report.ts';

const REPORTED = { id: 'reportsView.reported', defaultMessage: 'Reported' };

/** Other apps may use additional reasons. */
export const reportReasonLabel = (reason: string | undefined): string =>
  reason ? (REPORT_REASONS.find(({ value }) => value === reason)?.label ?? reason) : translate(REPORTED);
