import { Users } from 'lucide-react';
import { useCachedGroupListServers } from '#src/accounts/lists/groups/group-list-copy.ts';
import { useUserGroupListMutation } from '#src/accounts/lists/groups/use-user-group-list.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { normalizeRelayList } from '#src/core/config/relay-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { buildRoutePath } from '#src/shell/routes/route-path.ts';
import { useNavigate } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRun } from '#src/shell/ui/use-run.ts';
import type { WorkspaceCardProps } from '#src/chat/render/cards/place-cards.ts';
import { parseVelkInviteLink, type VelkInvite } from '#src/chat/render/text/links/velk-invite-link.ts';
import { InviteFrame, InviteNotice, InviteSkeleton } from '#src/community/page/cards/invite-frame.tsx';
import { PlaceAvatar } from '#src/community/page/cards/place-avatar.tsx';
import { claimVelkInvite, fetchVelkJoinPolicy } from '../model/velk-invites.ts';
import { useInvitedServer } from './use-invited-server.ts';

const MESSAGES = messageDescriptorMap({
  malformed: { id: 'velkInviteEmbed.malformed', defaultMessage: 'This invite link is malformed.' },
  invited: { id: 'velkInviteEmbed.invited', defaultMessage: "You've been invited to join a server" },
  open: { id: 'velkInviteEmbed.open', defaultMessage: 'Open' },
  join: { id: 'velkInviteEmbed.join', defaultMessage: 'Join' },
  joining: { id: 'velkInviteEmbed.joining', defaultMessage: 'Joining…' },
  signIn: { id: 'velkInviteEmbed.signInTitle', defaultMessage: 'Sign in to join' },
  signInText: {
    id: 'velkInviteEmbed.signInDescription',
    defaultMessage: 'Create an account or sign in to accept this invite.',
  },
  joined: { id: 'velkInviteEmbed.joined', defaultMessage: 'Joined' },
  joinFailed: { id: 'velkInviteEmbed.joinFailed', defaultMessage: "Couldn't join with that invite link." },
});

export interface WorkspaceInviteCardProps extends WorkspaceCardProps {
  /** Called when the server has terms, which the card can't show. */
  readonly onTerms: () => void;
}

/** The card of a workspace server, with a button to join it. */
export function WorkspaceInviteCard(props: WorkspaceInviteCardProps) {
  const { formatMessage } = useAppIntl();
  const invite = parseVelkInviteLink(props.url);
  if (!invite) return <InviteNotice>{formatMessage(MESSAGES.malformed)}</InviteNotice>;
  return <OpenedInvite {...props} invite={invite} />;
}

function OpenedInvite({ invite, onTerms, ...holds }: WorkspaceInviteCardProps & { readonly invite: VelkInvite }) {
  const { host, origin, relayUrl } = invite;
  const { formatMessage } = useAppIntl();
  const navigate = useNavigate();
  const { user } = useCurrentUser();
  const { mutateAsync: changeServers } = useUserGroupListMutation();
  const servers = normalizeRelayList(useCachedGroupListServers(user?.pubkey));
  const { icon, isLoading, name = host } = useInvitedServer(relayUrl, holds);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.joinFailed));
  if (error) return <InviteNotice>{error}</InviteNotice>;
  if (isLoading) return <InviteSkeleton />;

  const open = () => void navigate(buildRoutePath({ kind: 'nip29', relayUrl }));
  const join = async () => {
    if (!user) {
      toast({ title: formatMessage(MESSAGES.signIn), description: formatMessage(MESSAGES.signInText) });
      return;
    }
    // A server that requires accepting its terms reports that itself.
    if (await fetchVelkJoinPolicy(origin).catch(() => undefined)) return onTerms();
    await claimVelkInvite(user.signer, invite);
    await changeServers({ type: 'add-server', url: relayUrl });
    toast({ title: formatMessage(MESSAGES.joined), description: name });
    open();
  };
  return (
    <InviteFrame
      label={formatMessage(MESSAGES.invited)}
      avatar={<PlaceAvatar name={name} src={icon} className="size-11 text-base" />}
      name={name}
      about={
        <>
          <Users aria-hidden className="size-3 flex-none stroke-2" />
          <span className="truncate">{host}</span>
        </>
      }
    >
      {servers.includes(relayUrl) ? (
        <Button onClick={open}>{formatMessage(MESSAGES.open)}</Button>
      ) : (
        <Button variant="primary" busy={isRunning} onClick={() => void run(join)}>
          {formatMessage(isRunning ? MESSAGES.joining : MESSAGES.join)}
        </Button>
      )}
    </InviteFrame>
  );
}
