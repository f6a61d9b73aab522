import { useQuery } from '@tanstack/react-query';
import { Lock } from 'lucide-react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { nowMs } from '#src/core/clock.ts';
import { holdsRelays } from '#src/core/relay/waiting-guest.ts';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useDecryptedImage } from '#src/media/encrypted/use-decrypted-image.ts';
import { INVITE_PATH } from '#src/shell/routes/invite-address.ts';
import { Link, useNavigate } from '#src/shell/routes/router.tsx';
import { Button, buttonClass } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { InviteCardProps } from '#src/chat/render/cards/place-cards.ts';
import { InviteNotFoundError } from '#src/community/admin/join/join-errors.ts';
import type { InvitePreview } from '#src/community/admin/join/preview-invite.ts';
import { invitePreviewKey, useCreateAndJoin } from '#src/community/admin/join/use-create-and-join.ts';
import { parseInviteLink } from '#src/community/protocol/invites/invite-link.ts';
import type { ParsedInviteLink } from '#src/community/protocol/invites/types.ts';
import { useCommunity } from '#src/community/sync/list/use-communities.ts';
import { InviteFrame, InviteNotice, InviteSkeleton } from './invite-frame.tsx';
import { PlaceAvatar } from './place-avatar.tsx';

const MESSAGES = messageDescriptorMap({
  missingSecret: {
    id: 'inviteEmbed.missingSecret',
    defaultMessage: 'This invite link is missing its secret (the part after #). Ask for a fresh link.',
  },
  loadFailed: { id: 'inviteEmbed.loadFailed', defaultMessage: "Couldn't load this invite." },
  invited: { id: 'inviteEmbed.invited', defaultMessage: "You've been invited to join a community" },
  encrypted: { id: 'inviteEmbed.encrypted', defaultMessage: 'Encrypted' },
  channelCount: {
    id: 'inviteEmbed.channelCount',
    defaultMessage: '{count, plural, one {# channel} other {# channels}}',
  },
  open: { id: 'inviteEmbed.open', defaultMessage: 'Open' },
  expired: { id: 'inviteEmbed.expired', defaultMessage: 'Invite expired' },
  join: { id: 'inviteEmbed.join', defaultMessage: 'Join' },
  signIn: { id: 'inviteEmbed.signInToJoin', defaultMessage: 'Sign in to join' },
  signInDescription: {
    id: 'inviteEmbed.signInToJoinDescription',
    defaultMessage: 'Create an account or sign in to accept this invite.',
  },
  joined: { id: 'inviteEmbed.joined', defaultMessage: 'Joined' },
  joinFailed: { id: 'inviteEmbed.joinFailed', defaultMessage: "Couldn't join" },
  joinFailedDescription: { id: 'inviteEmbed.joinFailedDescription', defaultMessage: "The invite didn't work." },
});

/** A preview of an invite link, with a button to join. */
export function InviteCard({ url, ...holds }: InviteCardProps) {
  const { formatMessage } = useAppIntl();
  const invite = parseInviteLink(url);
  if (!invite) return <InviteNotice>{formatMessage(MESSAGES.missingSecret)}</InviteNotice>;
  return <OpenedInvite key={invite.naddr} {...{ invite, url, ...holds }} />;
}

function OpenedInvite({
  invite,
  url,
  isPictureHeld,
  isRelayHeld,
}: InviteCardProps & { readonly invite: ParsedInviteLink }) {
  const { formatMessage } = useAppIntl();
  const { preview } = useCreateAndJoin();
  const { data, error } = useQuery({
    queryKey: invitePreviewKey(invite.naddr, holdsRelays(isRelayHeld) ? 'card' : 'asked', false),
    // The user hasn't opened the link, so its relays must not learn about the account.
    queryFn: () => preview({ invite, isTrusted: false, isRelayHeld }),
    retry: false,
    staleTime: 300_000,
  });
  if (error) {
    return (
      <InviteNotice>
        <span className="block">{error.message || formatMessage(MESSAGES.loadFailed)}</span>
        {error instanceof InviteNotFoundError && (
          // Some relays only show it to known accounts. The invite's own page can query those too.
          <Link
            to={INVITE_PATH + invite.naddr + url.slice(url.indexOf('#'))}
            className={cn(buttonClass({ size: 'small' }), 'mt-2')}
          >
            {formatMessage(MESSAGES.open)}
          </Link>
        )}
      </InviteNotice>
    );
  }
  if (data) return <InvitePreviewCard invite={invite} preview={data} isPictureHeld={isPictureHeld} />;
  return <InviteSkeleton />;
}

interface InvitePreviewCardProps extends Pick<InviteCardProps, 'isPictureHeld'> {
  readonly invite: ParsedInviteLink;
  readonly preview: InvitePreview;
}

function InvitePreviewCard({ invite, isPictureHeld, preview }: InvitePreviewCardProps) {
  const { bundle, channelCount, communityId, name } = preview;
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { user } = useCurrentUser();
  const { isJoining, join } = useCreateAndJoin();
  const isMember = useCommunity(communityId) !== undefined;
  const icon = useDecryptedImage(bundle.icon && !isPictureHeld(bundle.icon.url) ? bundle.icon : undefined);
  const isExpired = bundle.expires_at !== undefined && nowMs() > bundle.expires_at;
  const goThere = () => void navigate(`/c/${encodeURIComponent(communityId)}`);
  const accept = async () => {
    if (!user) {
      toast({ title: formatMessage(MESSAGES.signIn), description: formatMessage(MESSAGES.signInDescription) });
      return;
    }
    try {
      await join({ invite, bundle });
    } catch (error) {
      const description = reasonOr(error, formatMessage(MESSAGES.joinFailedDescription));
      toast({ title: formatMessage(MESSAGES.joinFailed), description, variant: 'destructive' });
      return;
    }
    toast({ title: formatMessage(MESSAGES.joined), description: name });
    goThere();
  };
  const button = () => {
    if (isMember) return <Button onClick={goThere}>{formatMessage(MESSAGES.open)}</Button>;
    if (isExpired) return <Button disabled>{formatMessage(MESSAGES.expired)}</Button>;
    return (
      <Button variant="primary" busy={isJoining} onClick={() => void accept()}>
        {formatMessage(MESSAGES.join)}
      </Button>
    );
  };
  return (
    <InviteFrame
      label={formatMessage(MESSAGES.invited)}
      avatar={<PlaceAvatar name={name} communityId={bundle.community_id} src={icon} className="size-11 text-base" />}
      name={name}
      about={
        <>
          <Lock aria-hidden className="size-3 flex-none stroke-2" />
          <span className="truncate">
            {formatMessage(MESSAGES.encrypted)}
            {channelCount > 0 && ` · ${formatMessage(MESSAGES.channelCount, { count: channelCount })}`}
          </span>
        </>
      }
    >
      {button()}
    </InviteFrame>
  );
}
