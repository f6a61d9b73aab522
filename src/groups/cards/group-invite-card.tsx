import { Server } from 'lucide-react';
import { serverKey } from '#src/accounts/lists/groups/group-list.ts';
import { useUserGroupList } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { displayHost } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { GroupCardProps } from '#src/chat/render/cards/place-cards.ts';
import { groupRoutePath } from '#src/chat/render/text/links/group-address.ts';
import { InviteFrame } from '#src/community/page/cards/invite-frame.tsx';
import { PlaceAvatar } from '#src/community/page/cards/place-avatar.tsx';
import { useJoinRequest } from '../data/use-join-request.ts';
import { plainName } from '../model/plain-name.ts';
import { useInvitedServer } from './use-invited-server.ts';
import { useKnownGroup } from './use-known-group.ts';

const MESSAGES = messageDescriptorMap({
  invited: { id: 'nip29GroupInviteEmbed.invited', defaultMessage: "You've been invited to join a channel" },
  channel: { id: 'nip29GroupInviteEmbed.channel', defaultMessage: 'Channel' },
  open: { id: 'nip29GroupInviteEmbed.open', defaultMessage: 'Open' },
  join: { id: 'nip29GroupInviteEmbed.join', defaultMessage: 'Join' },
  joining: { id: 'nip29GroupInviteEmbed.joining', defaultMessage: 'Joining…' },
  signIn: { id: 'nip29GroupInviteEmbed.signInTitle', defaultMessage: 'Sign in to join' },
  signInText: {
    id: 'nip29GroupInviteEmbed.signInDescription',
    defaultMessage: 'Create an account or sign in to accept this invite.',
  },
  sent: { id: 'nip29GroupInviteEmbed.requestSentTitle', defaultMessage: 'Join request sent' },
  sentText: {
    id: 'nip29GroupInviteEmbed.requestSentDescription',
    defaultMessage: 'The relay will admit you automatically or after review.',
  },
  failed: { id: 'nip29GroupInviteEmbed.joinFailed', defaultMessage: "Couldn't join" },
});

/** The card of a relay group, with a button to join it. */
export function GroupInviteCard({ group, ...holds }: GroupCardProps) {
  const { groupId, inviteCode, relay } = group;
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { user } = useCurrentUser();
  const { data: list } = useUserGroupList();
  const known = useKnownGroup(relay, groupId);
  const server = useInvitedServer(relay, holds, known?.picture);
  const open = () => void navigate(groupRoutePath(group));
  const { isPending, isSuccess, mutate } = useJoinRequest(relay, groupId, MESSAGES);
  const isListed = list?.groups.some((ref) => ref.id === groupId && serverKey(ref.relay) === relay);
  const accept = () => {
    if (user) mutate(inviteCode, { onSuccess: open });
    else toast({ title: formatMessage(MESSAGES.signIn), description: formatMessage(MESSAGES.signInText) });
  };
  const name = known?.name ?? plainName(groupId);
  return (
    <InviteFrame
      label={formatMessage(inviteCode ? MESSAGES.invited : MESSAGES.channel)}
      avatar={<PlaceAvatar name={name} src={server.icon} className="size-11 text-base" />}
      name={name}
      about={
        <>
          <Server aria-hidden className="size-3 flex-none stroke-2" />
          <span className="truncate">{server.name ?? displayHost(relay)}</span>
        </>
      }
    >
      {isListed || isSuccess ? (
        <Button onClick={open}>{formatMessage(MESSAGES.open)}</Button>
      ) : (
        <Button variant="primary" busy={isPending} onClick={accept}>
          {formatMessage(isPending ? MESSAGES.joining : MESSAGES.join)}
        </Button>
      )}
    </InviteFrame>
  );
}
