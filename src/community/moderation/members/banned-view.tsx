import { UserRoundCheck } from 'lucide-react';
import { useState } from 'react';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { EmptyState } from '#src/shell/ui/status/empty-state.tsx';
import { passFocusOn } from '#src/shell/ui/focus/pass-focus-on.ts';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useModeration } from '../actions/use-moderation.ts';
import { useUnban } from './use-unban.ts';

const MESSAGES = messageDescriptorMap({
  intro: {
    id: 'bannedView.intro',
    defaultMessage:
      'Banned members are silenced and hidden for everyone in this community. Unbanning lets them take part again.',
  },
  empty: { id: 'bannedView.empty', defaultMessage: 'Nobody is banned.' },
  unban: { id: 'bannedView.unban', defaultMessage: 'Unban' },
});

/** The banned members, with a button to unban them. */
export function BannedView() {
  const { formatMessage } = useAppIntl();
  const { community, members } = useCommunityPage();
  const moderation = useModeration(community, members);
  const { banned, canBan } = moderation;
  const unban = useUnban(moderation);
  const [busy, setBusy] = useState<Pubkey>();
  const lift = async (target: Pubkey) => {
    setBusy(target);
    await unban(target);
    setBusy((current) => (current === target ? undefined : current));
  };
  return (
    <>
      <p className="mb-4 text-sm text-muted-foreground">{formatMessage(MESSAGES.intro)}</p>
      {banned.size === 0 && <EmptyState icon={<UserRoundCheck />}>{formatMessage(MESSAGES.empty)}</EmptyState>}
      <ul>
        {[...banned].toSorted().map((pubkey) => (
          <li key={pubkey} ref={passFocusOn} className="flex min-h-12 items-center gap-2.5">
            <PersonAvatar pubkey={pubkey} className="size-8" />
            <span className="min-w-0 flex-1 truncate font-medium">
              <UserName pubkey={pubkey} />
            </span>
            {canBan(pubkey) && (
              <Button variant="outline" size="small" busy={busy === pubkey} onClick={() => void lift(pubkey)}>
                {formatMessage(MESSAGES.unban)}
              </Button>
            )}
          </li>
        ))}
      </ul>
    </>
  );
}
