// What a report says, and who gets to read it (NIP-56). That follows from where the reporter is.
import type { CommunityId, Pubkey, RelayUrl } from '#src/core/contracts/ids.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import type { ChatScope, ChatScopeCommunity } from '../../room/chat-scope.ts';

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

const AUDIENCES = messageDescriptorMap({
  tavrine: { id: 'report.audience.tavrine', defaultMessage: "Only this community's moderators can read it." },
  nip29: { id: 'report.audience.nip29', defaultMessage: "Sent to this server's moderators." },
  network: {
    id: 'report.audience.network',
    defaultMessage: 'This report is public. Anyone can read it, including your comment.',
  },
});

export interface ReportTarget {
  /** The person, or the author of the message. */
  readonly pubkey: string;
  /** The message, unless the report is about the person. */
  readonly eventId?: string | undefined;
}

export type ReportDestination =
  | { readonly kind: 'network' }
  | { readonly kind: 'nip29'; readonly relayUrl: RelayUrl; readonly groupId: string }
  | {
      readonly kind: 'tavrine';
      readonly communityIdHex: CommunityId;
      /** Whoever holds its key can read the report. */
      readonly controlPk: Pubkey;
      readonly relays: readonly RelayUrl[];
    };

export const PUBLIC_REPORT: ReportDestination = { kind: 'network' };

/** Nothing where nobody could read the report. */
export function reportDestinationFor(scope: ChatScope | undefined): ReportDestination | undefined {
  if (scope?.kind === 'nip29') return { kind: 'nip29', relayUrl: scope.relayUrl, groupId: scope.groupId };
  return scope?.kind === 'tavrine' ? communityReportDestination(scope.community) : PUBLIC_REPORT;
}

export const communityReportDestination = ({
  controlPk,
  idHex,
  relays,
}: ChatScopeCommunity): ReportDestination | undefined =>
  controlPk && { kind: 'tavrine', communityIdHex: idHex, controlPk, relays };

export const reportAudienceText = ({ kind }: ReportDestination): string => translate(AUDIENCES[kind]);

/** A public report never names an encrypted message: nobody could read it, and its id says who was there. */
export const messageReportTarget = (
  { id, pubkey }: Pick<Rumor, 'id' | 'pubkey'>,
  isRumor: boolean,
  { kind }: ReportDestination,
): ReportTarget => (isRumor && kind === 'network' ? { pubkey } : { pubkey, eventId: id });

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
