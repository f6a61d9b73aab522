import { useQuery } from '@tanstack/react-query';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ApplicationQueueEntry } from '#src/community/admin/apply/types.ts';
import { APPLY_QUERIES_KEY } from '#src/community/admin/apply/use-application.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';

/** The number of these members who follow an applicant. */
const applicantFollowsKey = (applicant: string, memberCount: number) =>
  [...APPLY_QUERIES_KEY, 'follows', applicant, memberCount] as const;

const MESSAGES = messageDescriptorMap({
  profile: { id: 'apply.signal.profile', defaultMessage: '{has, select, yes {profile} other {no profile}}' },
  nip05: { id: 'apply.signal.nip05', defaultMessage: '{has, select, yes {NIP-05} other {no NIP-05}}' },
  follows: {
    id: 'apply.signal.follows',
    defaultMessage: '{count, plural, =0 {no members follow} one {# member follows} other {# members follow}}',
  },
  history: {
    id: 'apply.signal.history',
    defaultMessage:
      '{count, plural, =0 {first application} one {# earlier application} other {# earlier applications}}',
  },
  same: {
    id: 'apply.signal.same',
    defaultMessage: '{count, plural, one {same answer as # other} other {same answer as # others}}',
  },
  banned: { id: 'apply.signal.banned', defaultMessage: 'Banned' },
  early: { id: 'apply.signal.early', defaultMessage: 'Before the retry date' },
});
const FOLLOW_LIST_KIND = 3;
const MAX_MEMBERS = 500;
const FOLLOWS_FRESH_MS = 300_000;

interface ApplicationSignalsProps {
  readonly entry: ApplicationQueueEntry;
  /** Number of other applicants with the same answer. */
  readonly duplicates: number;
  readonly isBanned: boolean;
}

/** Hints that help to tell humans from bots. */
export function ApplicationSignals({ duplicates, entry, isBanned }: ApplicationSignalsProps) {
  const { formatMessage } = useAppIntl();
  const { applicant, earlyRetry, history } = entry;
  const { data: author } = useAuthor(applicant);
  const follows = useMemberFollows(applicant);
  const has = (fact: unknown) => ({ has: fact ? 'yes' : 'no' });
  const facts = [
    formatMessage(MESSAGES.profile, has(author?.metadata)),
    formatMessage(MESSAGES.nip05, has(author?.metadata?.nip05)),
    ...(follows === undefined ? [] : [formatMessage(MESSAGES.follows, { count: follows })]),
    formatMessage(MESSAGES.history, { count: history.length }),
    ...(duplicates > 0 ? [formatMessage(MESSAGES.same, { count: duplicates })] : []),
  ];
  const warnings = [
    ...(isBanned ? [formatMessage(MESSAGES.banned)] : []),
    ...(earlyRetry ? [formatMessage(MESSAGES.early)] : []),
  ];
  return (
    <div className="text-sm">
      <p className="text-muted-foreground">{facts.join(' · ')}</p>
      {warnings.length > 0 && <p className="text-warning">{warnings.join(' · ')}</p>}
    </div>
  );
}

/** The number of members who follow the applicant; `undefined` until counted. */
function useMemberFollows(applicant: string): number | undefined {
  const { nostr } = useNostr();
  const { members } = useCommunityPage();
  const asked = members.slice(0, MAX_MEMBERS);
  const { data } = useQuery({
    queryKey: applicantFollowsKey(applicant, asked.length),
    queryFn: async ({ signal }) => {
      const filter = { kinds: [FOLLOW_LIST_KIND], authors: asked, '#p': [applicant], limit: MAX_MEMBERS };
      const lists = await nostr.query([filter], { signal });
      return new Set(lists.map(({ pubkey }) => pubkey)).size;
    },
    enabled: asked.length > 0,
    staleTime: FOLLOWS_FRESH_MS,
  });
  return data;
}
