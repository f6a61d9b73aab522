import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useIsDesktop } from '#src/shell/gestures/use-media-query.ts';
import { useCall } from '../context.ts';
import { FloatingFrame, type FloatingWindowProps } from './floating/floating-frame.tsx';
import { useFloatingWindow } from './floating/use-floating-window.ts';

const TEXTS = messageDescriptorMap({
  call: { id: 'mobileCallPreview.call', defaultMessage: 'Call' },
  resize: { id: 'mobileCallPreview.resize', defaultMessage: 'Resize call preview' },
  drag: { id: 'mobileCallPreview.drag', defaultMessage: 'Drag call preview' },
  returnToCall: { id: 'mobileCallPreview.returnToCall', defaultMessage: 'Return to call' },
  hide: { id: 'mobileCallPreview.hidePreview', defaultMessage: 'Hide video preview' },
});

/** The small call window on other pages, for narrow screens. It stands above the call bar. */
export const MobileCallPreview = (props: FloatingWindowProps) => !useIsDesktop() && <PhoneWindow {...props} />;

function PhoneWindow(props: FloatingWindowProps) {
  const { callBarHeight } = useCall();
  return (
    <FloatingFrame {...props} variant="mobile" window={useFloatingWindow('mobile', callBarHeight)} texts={TEXTS} />
  );
}
