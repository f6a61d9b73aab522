import { Check } from 'lucide-react';
import type { ReactNode } from 'react';
import { useFollowList } from '#src/accounts/lists/follows/use-follow-list.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { shortNpub } from '#src/core/nostr/nip19.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ProfilePreviewCard } from '#src/shell/ui/people/profile-preview-card.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { PersonAvatar } from '#src/chat/timeline/message/person-avatar.tsx';

const MESSAGES = messageDescriptorMap({
  keysSentBy: { id: 'invitesPage.detail.keysSentBy', defaultMessage: 'Keys sent by' },
  invitedBy: { id: 'invitesPage.detail.invitedBy', defaultMessage: 'Invited by' },
  following: { id: 'invitesPage.detail.following', defaultMessage: 'Following' },
});

export interface InviteSenderProps {
  readonly pubkey: string;
  readonly isCatchUp: boolean;
  /** More about the sender. */
  readonly children?: ReactNode;
}

export function InviteSender({ children, isCatchUp, pubkey }: InviteSenderProps) {
  const { formatMessage } = useAppIntl();
  const { data: profile } = useAuthor(pubkey);
  const isFollowed = useFollowList().data?.pubkeys.includes(pubkey) ?? false;
  const caption = formatMessage(isCatchUp ? MESSAGES.keysSentBy : MESSAGES.invitedBy);
  const about = profile?.metadata?.about?.trim();
  return (
    <section aria-label={caption} className="cut mt-6 grid gap-2 bg-chrome p-3">
      <h2 className="caps text-2xs text-muted-foreground">{caption}</h2>
      <ProfilePreviewCard pubkey={pubkey}>
        <button type="button" className="cut-sm -m-1 flex min-w-0 items-center gap-3 p-1 text-start hover:bg-wash">
          <span className="relative flex-none">
            <PersonAvatar pubkey={pubkey} className="size-10" />
            {isFollowed && (
              <span
                data-tip={formatMessage(MESSAGES.following)}
                className="absolute -end-1 -bottom-1 grid size-4 place-items-center rounded-full bg-success text-background"
              >
                <Check aria-hidden className="size-3" />
                <span className="sr-only">{formatMessage(MESSAGES.following)}</span>
              </span>
            )}
          </span>
          <span className="grid min-w-0">
            <span className="truncate font-semibold">
              <UserName pubkey={pubkey} />
            </span>
            <span className="truncate font-mono text-xs text-muted-foreground">{shortNpub(pubkey)}</span>
          </span>
        </button>
      </ProfilePreviewCard>
      {about && <p className="line-clamp-2 text-sm break-words text-muted-foreground max-sm:hidden">{about}</p>}
      {children}
    </section>
  );
}
