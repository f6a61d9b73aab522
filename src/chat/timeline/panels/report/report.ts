// The contents of reports (NIP-56).
import type { Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';

export const REPORT_KIND = 1984;

const REASONS = messageDescriptorMap({
  spam: { id: 'report.reason.spam', defaultMessage: 'Spam or scam' },
  nudity: { id: 'report.reason.nudity', defaultMessage: 'Nudity or sexual content' },
  profanity: { id: 'report.reason.profanity', defaultMessage: 'Harassment or hateful speech' },
  illegal: { id: 'report.reason.illegal', defaultMessage: 'Illegal content' },
  impersonation: { id: 'report.reason.impersonation', defaultMessage: 'Impersonation' },
  malware: { id: 'report.reason.malware', defaultMessage: 'Malware or a dangerous link' },
  other: { id: 'report.reason.other', defaultMessage: 'Something else' },
});
export type ReportReason = keyof typeof REASONS;

export interface ReportReasonOption {
  /** The value in the event. */
  readonly value: ReportReason;
  /** In the current language. */
  readonly label: string;
}

/** In the order in which they are offered. */
export const REPORT_REASONS: readonly ReportReasonOption[] = (Object.keys(REASONS) as ReportReason[]).map((value) => ({
  value,
  get label() {
    return translate(REASONS[value]);
  },
}));

export interface ReportTarget {
  /** The reported person, or the author of the reported message. */
  readonly pubkey: string;
  /** The reported message; undefined if the report is about the person. */
  readonly eventId?: string | undefined;
}

export interface Report {
  readonly target: ReportTarget;
  readonly reason: ReportReason;
  readonly comment: string;
}

/** Who reads the reports of a community or group, and how to send them. */
export interface ReportReaders {
  /** Tells the user who will read the report, before it is sent. */
  readonly audience: string;
  /** Rejects with a text for the user. */
  readonly sendReport: (report: Report) => Promise<void>;
}

/**
 * A public report never names an encrypted message: nobody could read it, and its id would reveal who took part in the
 * conversation.
 */
export const messageReportTarget = (
  { id, pubkey }: Pick<Rumor, 'id' | 'pubkey'>,
  { isPublic, isRumor }: { readonly isPublic: boolean; readonly isRumor: boolean },
): ReportTarget => (isPublic && isRumor ? { pubkey } : { pubkey, eventId: id });

export const reportTagsFor = ({ eventId, pubkey }: ReportTarget, reason: ReportReason): string[][] =>
  eventId
    ? [
        ['e', eventId, reason],
        ['p', pubkey],
      ]
    : [['p', pubkey, reason]];

/** Reads tags written by `reportTagsFor`. In reports from other apps, any field may be missing. */
export function reportTargetOf({ tags }: Pick<Rumor, 'tags'>): {
  readonly pubkey?: string | undefined;
  readonly eventId?: string | undefined;
  readonly reason?: string | undefined;
} {
  const message = tags.find(([name]) => name === 'e');
  const person = tags.find(([name]) => name === 'p');
  return { pubkey: person?.[1], eventId: message?.[1], reason: message?.[2] ?? person?.[2] };
}
