import { Disc } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { menuRowClass } from '#src/shell/ui/menus/menu-look.ts';
import { PopoverClose } from '#src/shell/ui/overlays/popover.tsx';
import { MenuSection } from '../audio/menu/menu-section.tsx';
import { MenuSwitch } from '../audio/menu/menu-switch.tsx';
import { useCallFeatures } from '../context.ts';
import { DONT_RECORD_ME } from './messages.ts';
import { useCallRecorder } from './recorder-context.ts';
import { useElapsedClock } from './use-elapsed-clock.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'callRecorder.recording', defaultMessage: 'Recording' },
  running: { id: 'callRecorder.menu.recording', defaultMessage: 'Recording…' },
  record: { id: 'callRecorder.menu.record', defaultMessage: 'Record call…' },
});

/** A section of the call's audio menu. */
export function RecordingMenuSection() {
  const { formatMessage } = useAppIntl();
  const { recording: signals } = useCallFeatures();
  const { available, openDialog, startedAtMs } = useCallRecorder();
  const elapsed = useElapsedClock(startedAtMs);
  if (!signals) return null;
  const isRunning = startedAtMs !== undefined;
  return (
    <MenuSection label={formatMessage(MESSAGES.title)}>
      {available && (
        <PopoverClose className={menuRowClass({}, 'hover:bg-wash-2')} onClick={openDialog}>
          <Disc aria-hidden />
          {formatMessage(isRunning ? MESSAGES.running : MESSAGES.record)}
          {isRunning && <span className="num ms-auto">{elapsed}</span>}
        </PopoverClose>
      )}
      <MenuSwitch
        label={formatMessage(DONT_RECORD_ME)}
        checked={signals.noRecord}
        onCheckedChange={signals.setNoRecord}
      />
    </MenuSection>
  );
}
