import { ShieldAlert } from 'lucide-react';
import { useContext } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { OnlyIconsContext } from '#src/shell/ui/panes/only-icons-context.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { useControlPlaneWatchdog } from './use-control-plane-watchdog.ts';
import { useTimeTravelers } from './use-time-travelers.ts';

const MESSAGES = messageDescriptorMap({
  label: { id: 'suspiciousActivityBanner.label', defaultMessage: 'Suspicious Activity' },
});

/** Links to the list of suspicious activity until that has been viewed. */
export function SuspiciousActivityBanner({ onSelect }: { readonly onSelect: () => void }) {
  const { formatMessage } = useAppIntl();
  const { community, control, openPane } = useCommunityPage();
  const { actors, alert } = useControlPlaneWatchdog(community, control);
  const travelers = useTimeTravelers();
  const isIcon = useContext(OnlyIconsContext);
  if (!alert && travelers.length === 0) return null;
  const count = actors.length + travelers.length;
  const open = () => {
    openPane('suspicious');
    onSelect();
  };
  const label = formatMessage(MESSAGES.label);
  return (
    <Button
      variant="destructive"
      icon={<ShieldAlert />}
      data-tip={isIcon ? label : undefined}
      className="mt-2 w-full"
      onClick={open}
    >
      <span className={isIcon ? 'sr-only' : 'truncate'}>{label}</span>
      {count > 1 && <span className="column-wide rounded-full bg-black/25 px-1.5 text-xs">{count}</span>}
    </Button>
  );
}
