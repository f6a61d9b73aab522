import { Maximize2, Minimize2 } from 'lucide-react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { FloatingFrame, type FloatingWindowProps, FRAME_BUTTON } from './floating/floating-frame.tsx';
import { useFloatingWindow } from './floating/use-floating-window.ts';

const TEXTS = messageDescriptorMap({
  call: { id: 'floatingCallStage.call', defaultMessage: 'Call' },
  resize: { id: 'floatingCallStage.resize', defaultMessage: 'Resize floating call window' },
  drag: { id: 'floatingCallStage.drag', defaultMessage: 'Drag floating call window' },
  returnToCall: { id: 'floatingCallStage.returnToCall', defaultMessage: 'Return to call' },
  hide: { id: 'floatingCallStage.hide', defaultMessage: 'Hide floating video' },
  expandWindow: { id: 'floatingCallStage.expandWindow', defaultMessage: 'Expand window' },
  expand: { id: 'floatingCallStage.expand', defaultMessage: 'Expand' },
  restoreWindowSize: { id: 'floatingCallStage.restoreWindowSize', defaultMessage: 'Restore window size' },
  restoreSize: { id: 'floatingCallStage.restoreSize', defaultMessage: 'Restore size' },
});

/** The small call window on other pages, for wide screens. */
export const FloatingCallStage = (props: FloatingWindowProps) => useIsDesktop() && <DesktopWindow {...props} />;

function DesktopWindow(props: FloatingWindowProps) {
  const { formatMessage } = useAppIntl();
  const window = useFloatingWindow('desktop');
  const { isExpanded, toggleExpanded } = window;
  return (
    <FloatingFrame {...props} variant="desktop" window={window} texts={TEXTS}>
      <IconButton
        label={formatMessage(isExpanded ? TEXTS.restoreWindowSize : TEXTS.expandWindow)}
        data-tip={formatMessage(isExpanded ? TEXTS.restoreSize : TEXTS.expand)}
        className={FRAME_BUTTON}
        onClick={toggleExpanded}
      >
        {isExpanded ? <Minimize2 className="size-4!" /> : <Maximize2 className="size-4!" />}
      </IconButton>
    </FloatingFrame>
  );
}
