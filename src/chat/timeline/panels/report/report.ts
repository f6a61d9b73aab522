// What a report says (NIP-56).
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
  /** As it stands in the event. */
  readonly value: ReportReason;
  /** In the language of the moment. */
  readonly label: string;
}

/** In the order in which people choose from them. */
export const REPORT_REASONS: readonly ReportReasonOption[] = (Object.keys(REASONS) as ReportReason[]).map((value) => ({
  value,
  get label() {
    return translate(REASONS[value]);
  },
}));

export interface ReportTarget {
  /** The person, or the author of the message. */
  readonly pubkey: string;
  /** The message, unless the report is about the person. */
  readonly eventId?: string | undefined;
}

export interface Report {
  readonly target: ReportTarget;
  readonly reason: ReportReason;
  readonly comment: string;
}

/** Who reads the reports of a place, and how they get there. */
export interface ReportReaders {
  /** Says who they are, before anything is sent. */
  readonly audience: string;
  /** Rejects with a text for the reporter. */
  readonly sendReport: (report: Report) => Promise<void>;
}

/** A public report never names an encrypted message: nobody could read it, and its id says who was there. */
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

/** Reads what `reportTagsFor` has written; any of it may be missing in reports of others. */
export function reportTargetOf({ tags }: Pick<Rumor, 'tags'>): {
  readonly pubkey?: string | undefined;
  readonly eventId?: string | undefined;
  readonly reason?: string | undefined;
} {
  const message = tags.find(([name]) => name === 'e');
  const person = tags.find(([name]) => name === 'p');
  return { pubkey: person?.[1], eventId: message?.[1], reason: message?.[2] ?? person?.[2] };
}
