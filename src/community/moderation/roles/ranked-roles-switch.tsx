import { ListOrdered } from 'lucide-react';
import { useId, useState } from 'react';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useRankedRoles } from '#src/community/admin/roles/use-ranked-roles.ts';
import { DEFAULT_EVERYONE_PERMISSIONS } from '#src/community/protocol/roster/permissions.ts';
import type { Community } from '#src/community/protocol/types.ts';
import { ActionDialog } from '../dialogs/action-dialog.tsx';
import { RankedChangeProgress } from './ranked-change-progress.tsx';

const MESSAGES = messageDescriptorMap({
  section: { id: 'rankedRolesView.switchSection', defaultMessage: 'Ranked roles' },
  card: {
    id: 'rankedRolesView.switchCard',
    defaultMessage:
      'Channel permissions, categories with their own rules, and roles you can delete. Every role, grant and category, and the channel order, carry across.',
  },
  switch: { id: 'rankedRolesView.switch', defaultMessage: 'Switch to ranked roles' },
  title: { id: 'rankedRolesView.switchTitle', defaultMessage: 'Switch to ranked roles?' },
  heading: { id: 'rankedRolesView.switchHeading', defaultMessage: 'switch to ranked roles?' },
  offer: {
    id: 'rankedRolesView.switchOfferCarry',
    defaultMessage:
      'Ranked roles add channel permissions, categories with their own rules, and roles you can delete. Every role, grant and category, and the channel order, carry across.',
  },
  warning: {
    id: 'rankedRolesView.switchConfirmOlder',
    defaultMessage:
      "This can't be undone. Members on an older OSTREL will see this community's roles, channels and categories wrongly until they update.",
  },
  confirm: { id: 'rankedRolesView.switchNow', defaultMessage: 'Switch now' },
  done: { id: 'rankedRolesView.switched', defaultMessage: 'This community now uses ranked roles' },
  unfiled: {
    id: 'rankedRolesView.switchedUnfiled',
    defaultMessage:
      "{count, plural, one {# private channel you don't hold the key to stays out of any category.} other {# private channels you don't hold the keys to stay out of any category.}}",
  },
  failed: { id: 'rankedRolesView.switchFailed', defaultMessage: "Couldn't switch to ranked roles." },
});

/** Switches to ranked roles. Only the owner can do that, and it can't be undone. */
export function RankedRolesSwitch({ community }: { readonly community: Community }) {
  const { formatMessage } = useAppIntl();
  const { activate, isActivating, planned, published } = useRankedRoles(community);
  const [isAsking, setAsking] = useState(false);
  const [error, setError] = useState<string>();
  const id = useId();
  const ask = (isOpen: boolean) => {
    setError(undefined);
    setAsking(isOpen);
  };
  const run = async () => {
    setError(undefined);
    try {
      const { length: count } = await activate({ everyone: DEFAULT_EVERYONE_PERMISSIONS });
      const description = count > 0 ? formatMessage(MESSAGES.unfiled, { count }) : undefined;
      toast({ title: formatMessage(MESSAGES.done), description });
      ask(false);
    } catch (cause) {
      setError(reasonOr(cause, formatMessage(MESSAGES.failed)));
    }
  };
  return (
    <section aria-labelledby={id} className="grid gap-2 rounded-sm bg-wash px-4 py-3">
      <h3 id={id} className="font-semibold">
        {formatMessage(MESSAGES.section)}
      </h3>
      <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.card)}</p>
      <Button className="justify-self-start" onClick={() => ask(true)}>
        {formatMessage(MESSAGES.switch)}
      </Button>
      {isAsking && (
        <ActionDialog
          tone="warning"
          icon={<ListOrdered />}
          title={formatMessage(MESSAGES.title)}
          heading={formatMessage(MESSAGES.heading)}
          description={formatMessage(MESSAGES.offer)}
          confirmLabel={formatMessage(MESSAGES.confirm)}
          isRunning={isActivating}
          isCloseDisabled={isActivating}
          error={error}
          onClose={() => ask(false)}
          onConfirm={() => void run()}
        >
          <p className="text-sm text-warning">{formatMessage(MESSAGES.warning)}</p>
          {isActivating && <RankedChangeProgress {...{ planned, published }} />}
        </ActionDialog>
      )}
    </section>
  );
}
