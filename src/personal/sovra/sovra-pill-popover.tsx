import { useContext } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SettingsOverlayContext } from '#src/shell/routes/overlays.ts';
import { PopoverClose } from '#src/shell/ui/overlays/popover.tsx';

const MESSAGES = messageDescriptorMap({
  description: {
    id: 'sovraPill.description',
    defaultMessage: 'OSTREL Sovra member. All the premium perks, for $0.00.',
  },
  getSovra: { id: 'sovraPill.getSovra', defaultMessage: 'Get Sovra' },
});

export function SovraPillPopover() {
  const { formatMessage } = useAppIntl();
  const { users } = useCurrentUser();
  const { show } = useContext(SettingsOverlayContext);
  return (
    <>
      <p>{formatMessage(MESSAGES.description)}</p>
      {users.length > 0 && (
        <PopoverClose className="mt-1 font-medium underline underline-offset-3" onClick={() => show('sovra')}>
          {formatMessage(MESSAGES.getSovra)}
        </PopoverClose>
      )}
    </>
  );
}
