import { useQuery } from '@tanstack/react-query';
import { Check, Copy, Share2, UserRoundPlus } from 'lucide-react';
import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { shareWebOrigin } from '#src/core/config/web-origin.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { canShare } from '#src/media/device/can-share.ts';
import { shareLink } from '#src/media/device/share.ts';
import { useIsVelkServer } from '#src/media/sources/use-is-velk-server.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { Spinner } from '#src/shell/ui/status/spinner.tsx';
import { useLinkCopies } from '#src/community/moderation/invites/link-field.tsx';
import { useNip43Claim } from '../data/use-group-membership.ts';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import { useRelayKey } from '../data/use-relay-key.ts';
import { groupInviteNaddr } from '../model/group-invite-naddr.ts';
import { buildVelkInviteLink, createVelkInvite } from '../model/velk-invites.ts';
import type { RelayGroup } from '../types.ts';
import { groupInviteLink, randomInviteCode } from './group-invites.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'invitePeopleDialog.title', defaultMessage: 'Invite people to #{name}' },
  heading: { id: 'invitePeopleDialog.heading', defaultMessage: 'invite people' },
  intro: {
    id: 'invitePeopleDialog.intro',
    defaultMessage: 'Share this link and anyone who opens it joins <hl>#{name}</hl> instantly.',
  },
  creating: { id: 'invitePeopleDialog.creating', defaultMessage: 'Creating your invite link…' },
  createFailed: { id: 'invitePeopleDialog.createFailed', defaultMessage: "Couldn't create an invite link." },
  copyNaddr: { id: 'invitePeopleDialog.copyNaddr', defaultMessage: 'Copy naddr for other Nostr apps' },
  copiedNaddr: { id: 'invitePeopleDialog.copiedNaddr', defaultMessage: 'Copied naddr' },
  shareTitle: { id: 'invitePeopleDialog.shareTitle', defaultMessage: 'Join #{name} on OSTREL' },
  shareText: { id: 'invitePeopleDialog.shareText', defaultMessage: "You're invited to #{name}!" },
});

export interface InvitePeopleDialogProps {
  readonly relayUrl: RelayUrl;
  readonly group: RelayGroup;
  readonly open: boolean;
  readonly onOpenChange: (open: boolean) => void;
}

/** Creates a new link to a channel each time it is opened. */
export function InvitePeopleDialog({ group, onOpenChange, open, relayUrl }: InvitePeopleDialogProps) {
  const { formatMessage } = useAppIntl();
  const { name } = group;
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <ChromeDialogContent title={formatMessage(MESSAGES.title, { name })}>
        <ChromeDialogHeader
          icon={<UserRoundPlus />}
          title={formatMessage(MESSAGES.heading)}
          description={
            <AppMessage
              {...MESSAGES.intro}
              values={{
                name,
                hl: (parts) => (
                  <strong key="name" className="text-foreground">
                    {parts}
                  </strong>
                ),
              }}
            />
          }
        />
        <NewInvite {...{ group, relayUrl }} />
      </ChromeDialogContent>
    </Dialog>
  );
}

function NewInvite({ group, relayUrl }: Pick<InvitePeopleDialogProps, 'group' | 'relayUrl'>) {
  const { formatMessage } = useAppIntl();
  const { data: invite, isFetching, refetch } = useNewInvite(relayUrl, group);
  const { copied, copy } = useLinkCopies();
  const relayKey = useRelayKey(relayUrl);
  if (isFetching) {
    return (
      <p role="status" className="flex items-center justify-center gap-2 py-4 text-muted-foreground">
        <Spinner className="size-4" />
        {formatMessage(MESSAGES.creating)}
      </p>
    );
  }
  if (!invite) {
    return (
      <div className="grid justify-items-center gap-3 py-2">
        <ErrorLine>{formatMessage(MESSAGES.createFailed)}</ErrorLine>
        <Button onClick={() => void refetch()}>{formatMessage(COMMON_MESSAGES.tryAgain)}</Button>
      </div>
    );
  }
  const { code, link } = invite;
  const naddr =
    relayKey && code && groupInviteNaddr({ relayKey, relay: relayUrl, groupId: group.id, inviteCode: code });
  const share = async () => {
    const title = formatMessage(MESSAGES.shareTitle, { name: group.name });
    const text = formatMessage(MESSAGES.shareText, { name: group.name });
    if (!(await shareLink({ title, text, url: link, dialogTitle: title }))) await copy(link);
  };
  return (
    <div className="grid grid-cols-1 gap-2">
      <Input
        readOnly
        value={link}
        aria-label={formatMessage(COMMON_MESSAGES.copyLink)}
        className="font-mono text-xs"
        onFocus={(event) => event.currentTarget.select()}
      />
      <ChromeDialogFooter>
        <Button
          variant="primary"
          icon={copied === link ? <Check className="size-4" /> : <Copy className="size-4" />}
          onClick={() => void copy(link)}
        >
          {formatMessage(copied === link ? COMMON_MESSAGES.copied : COMMON_MESSAGES.copyLink)}
        </Button>
        {canShare() && (
          <Button icon={<Share2 className="size-4" />} onClick={() => void share()}>
            {formatMessage(COMMON_MESSAGES.share)}
          </Button>
        )}
      </ChromeDialogFooter>
      {naddr && (
        <Button size="small" variant="ghost" onClick={() => void copy(naddr)}>
          {formatMessage(copied === naddr ? MESSAGES.copiedNaddr : MESSAGES.copyNaddr)}
        </Button>
      )}
    </div>
  );
}

interface NewInviteLink {
  readonly link: string;
  /** The channel's code. Invites to a whole workspace have none. */
  readonly code?: string;
}

function useNewInvite(relayUrl: RelayUrl, group: RelayGroup) {
  const { user } = useCurrentUser();
  const { isVelk } = useIsVelkServer(relayUrl);
  const askForClaim = useNip43Claim();
  const { createInvite } = useGroupModeration(relayUrl, group.id);
  const [opening] = useState(() => crypto.randomUUID());
  const create = async (): Promise<NewInviteLink> => {
    if (isVelk) {
      if (!user) throw new Error('Only members can invite');
      return { link: buildVelkInviteLink(shareWebOrigin(), relayUrl, await createVelkInvite(user.signer, relayUrl)) };
    }
    let code = await askForClaim(relayUrl);
    if (!code) {
      code = randomInviteCode();
      await createInvite({ code });
    }
    return { link: groupInviteLink(group, code), code };
  };
  return useQuery({
    queryKey: ['nip29', 'new-invite', relayUrl, group.id, opening],
    queryFn: create,
    staleTime: Infinity,
    gcTime: 0,
    retry: false,
    refetchOnReconnect: false,
  });
}
