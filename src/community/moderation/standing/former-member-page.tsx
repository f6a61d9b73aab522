import { useUncoverPage } from '#src/core/sync/page-cover.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import type { CommunityRemoval } from '#src/community/sync/list/types.ts';
import { OtherAccounts } from './other-accounts.tsx';
import { ThresholdPage } from './threshold-page.tsx';

const MESSAGES = messageDescriptorMap({
  dissolved: { id: 'invitePage.dissolvedTitle', defaultMessage: 'Community dissolved' },
  title: { id: 'ostrelJoin.joinTitle', defaultMessage: 'Join OSTREL' },
  ready: { id: 'ostrelJoin.ready', defaultMessage: 'Join OSTREL with your current account.' },
  join: { id: 'ostrelJoin.join', defaultMessage: 'Join' },
  banned: { id: 'formerMember.banned', defaultMessage: 'You are banned' },
  bannedHint: {
    id: 'formerMember.bannedHint',
    defaultMessage: 'Your private messages, your settings and your account are still yours.',
  },
  askAgain: { id: 'formerMember.askAgain', defaultMessage: 'Ask whether the ban was lifted' },
});
const WHAT_HAPPENED = messageDescriptorMap({
  dissolved: {
    id: 'useCommunityActions.dissolved',
    defaultMessage: 'This community was dissolved by its owner and can no longer be joined.',
  },
  left: { id: 'formerMember.left', defaultMessage: 'You have left the community.' },
  kick: { id: 'formerMember.kicked', defaultMessage: 'A moderator removed you from the community.' },
  ban: {
    id: 'formerMember.bannedText',
    defaultMessage: 'A moderator banned you from the community, so you can’t read or write there any more.',
  },
});

export interface FormerMemberPageProps {
  readonly former: CommunityRemoval | 'left' | 'dissolved';
  readonly onComeBack: () => void;
}

/** Tells former members why they aren't members any more, and how to rejoin. */
export function FormerMemberPage({ former, onComeBack }: FormerMemberPageProps) {
  const { formatMessage } = useAppIntl();
  const isBanned = former === 'ban';
  const isDissolved = former === 'dissolved';
  useUncoverPage(true);
  return (
    <ThresholdPage
      title={formatMessage(isDissolved ? MESSAGES.dissolved : isBanned ? MESSAGES.banned : MESSAGES.title)}
    >
      <p className="text-balance">{formatMessage(WHAT_HAPPENED[former])}</p>
      {!isDissolved && (
        <p role="status" className="mt-1 text-balance text-muted-foreground">
          {formatMessage(isBanned ? MESSAGES.bannedHint : MESSAGES.ready)}
        </p>
      )}
      <div className="mt-8 grid w-full gap-2.5">
        {!isDissolved && (
          <Button variant={isBanned ? 'secondary' : 'primary'} size="large" onClick={onComeBack}>
            {formatMessage(isBanned ? MESSAGES.askAgain : MESSAGES.join)}
          </Button>
        )}
        <OtherAccounts />
      </div>
    </ThresholdPage>
  );
}
