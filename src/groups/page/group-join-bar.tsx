import { UserRoundPlus } from 'lucide-react';
import { useState, type FormEvent, type ReactNode } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { displayHost } from '#src/core/urls/sanitize-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { useJoinRequest } from '../data/use-join-request.ts';

const MESSAGES = messageDescriptorMap({
  invited: { id: 'groupPage.join.invited', defaultMessage: "You've been invited to this channel on <b>{host}</b>." },
  inviteOnly: {
    id: 'groupPage.join.notMemberInviteOnly',
    defaultMessage: "You're not a member of this invite-only channel.",
  },
  notMember: { id: 'groupPage.join.notMember', defaultMessage: "You're not a member of this channel." },
  code: { id: 'groupPage.join.codePlaceholder', defaultMessage: 'Invite code' },
  join: { id: 'groupPage.join.button', defaultMessage: 'Join channel' },
  sent: { id: 'groupPage.join.sent', defaultMessage: 'Join request sent' },
  sentText: {
    id: 'groupPage.join.sentDescription',
    defaultMessage: 'The relay will admit you automatically or after review.',
  },
  failed: { id: 'groupPage.join.failed', defaultMessage: "Couldn't join" },
});

/** The query parameters that can contain an invite code. */
const CODE_PARAMS = ['code', 'c', 'invite'];

/** The invite code from the link that led here; empty if there is none. */
export function useInviteCode(): string {
  const query = new URLSearchParams(useLocation().search);
  return CODE_PARAMS.map((name) => query.get(name)).find((value) => value !== null) ?? '';
}

export interface GroupJoinBarProps {
  readonly relayUrl: RelayUrl;
  readonly groupId: string;
  /** Whether users need a code to join. */
  readonly isClosed: boolean;
}

/** Lets a reader who isn't a member request to join. */
export function GroupJoinBar({ groupId, isClosed, relayUrl }: GroupJoinBarProps) {
  const { formatMessage } = useAppIntl();
  const invited = useInviteCode();
  const [code, setCode] = useState(invited);
  const { isPending, mutate } = useJoinRequest(relayUrl, groupId, MESSAGES);
  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (!isPending) mutate(code.trim() || undefined);
  };
  return (
    <form
      onSubmit={submit}
      className="flex flex-none flex-wrap items-center gap-x-3 gap-y-2 border-b border-chrome-divider px-4 py-2 text-sm swipes:px-3"
    >
      <UserRoundPlus aria-hidden className="size-4 flex-none text-muted-foreground" />
      <p className="min-w-48 flex-1">
        {invited
          ? formatMessage(MESSAGES.invited, {
              host: displayHost(relayUrl),
              b: (parts: ReactNode[]) => <b key="host">{parts}</b>,
            })
          : formatMessage(isClosed ? MESSAGES.inviteOnly : MESSAGES.notMember)}
      </p>
      {isClosed && (
        <Input
          value={code}
          onChange={(event) => setCode(event.currentTarget.value)}
          aria-label={formatMessage(MESSAGES.code)}
          placeholder={formatMessage(MESSAGES.code)}
          autoComplete="off"
          className="h-8 w-36 swipes:flex-1 touch:h-11"
        />
      )}
      <Button type="submit" variant="primary" size="small" busy={isPending}>
        {formatMessage(MESSAGES.join)}
      </Button>
    </form>
  );
}
