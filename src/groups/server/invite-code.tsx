import { Check, Copy, Ticket } from 'lucide-react';
import { useState } from 'react';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { useLinkCopies } from '#src/community/moderation/invites/link-field.tsx';
import { useGroupModeration } from '../data/use-group-moderation.ts';
import type { RelayGroup } from '../types.ts';
import { randomInviteCode } from './group-invites.ts';

const MESSAGES = messageDescriptorMap({
  invites: { id: 'groupSettingsDialog.invites', defaultMessage: 'Invites' },
  createInviteCode: { id: 'groupSettingsDialog.createInviteCode', defaultMessage: 'Create invite code' },
  creating: { id: 'groupSettingsDialog.creating', defaultMessage: 'Creating…' },
  copyInviteCode: { id: 'groupSettingsDialog.copyInviteCode', defaultMessage: 'Copy invite code' },
  inviteRejected: { id: 'groupSettingsDialog.inviteRejected', defaultMessage: 'The relay rejected the invite.' },
});

interface InviteCodeProps {
  readonly relayUrl: RelayUrl;
  readonly group: RelayGroup;
}

/** Creates a code that admits users to a closed channel, once each time the dialog is opened. */
export function InviteCode({ group, relayUrl }: InviteCodeProps) {
  const { formatMessage } = useAppIntl();
  const { createInvite } = useGroupModeration(relayUrl, group.id);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.inviteRejected));
  const { copied, copy } = useLinkCopies();
  const [code, setCode] = useState<string>();
  const create = () =>
    run(async () => {
      const drawn = randomInviteCode();
      await createInvite({ code: drawn });
      setCode(drawn);
    });
  const title = formatMessage(MESSAGES.invites);
  return (
    <section aria-label={title} className="grid gap-1.5">
      <h3 className="font-medium">{title}</h3>
      {code ? (
        <div className="flex items-center gap-1">
          <Input
            readOnly
            value={code}
            aria-label={title}
            className="min-w-0 flex-1 font-mono"
            onFocus={(event) => event.currentTarget.select()}
          />
          <IconButton label={formatMessage(MESSAGES.copyInviteCode)} onClick={() => void copy(code)}>
            {copied === code ? <Check /> : <Copy />}
          </IconButton>
        </div>
      ) : (
        <Button busy={isRunning} icon={<Ticket className="size-4" />} onClick={() => void create()}>
          {formatMessage(isRunning ? MESSAGES.creating : MESSAGES.createInviteCode)}
        </Button>
      )}
      {error && <ErrorLine>{error}</ErrorLine>}
    </section>
  );
}
