import { X } from 'lucide-react';
import { useEffect, useLayoutEffect, useState, type MouseEvent } from 'react';
import { createPortal } from 'react-dom';
import { Toaster as SonnerToaster, toast as sonner } from 'sonner';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useFullscreenElement } from '../../gestures/use-fullscreen-element.ts';
import { useIsMobile } from '../../gestures/use-media-query.ts';
import { cn } from '../cn.ts';
import { IconButton } from '../inputs/icon-button.tsx';
import { isStaleChunkError } from '../parts/stale-build.ts';
import { useToastSwipe } from './toast-swipe.ts';
import { dismissToast, presentToasts, type Toast } from './toast.ts';

const REGION = { id: 'toaster.region', defaultMessage: 'Notifications' };
const DURATION_MS = 6_000;
const OFFSET = { top: 'calc(env(safe-area-inset-top) + var(--top-bar-height) + 0.5rem)', right: '1rem', left: '1rem' };

export default function ToasterView() {
  const { formatMessage } = useAppIntl();
  const oneAtATime = useIsMobile();
  useEffect(
    () =>
      presentToasts({
        show: (toast) => {
          const closed = () => dismissToast(toast.id);
          const options = { id: toast.id, duration: toast.duration ?? DURATION_MS, onAutoClose: closed };
          // Disables the library's own dismissal, because the toast has its own swipe and close button.
          sonner.custom(() => <ToastCard toast={toast} />, { ...options, className: 'w-full', dismissible: false });
        },
        dismiss: (id) => sonner.dismiss(id),
      }),
    [],
  );
  return createPortal(
    <SonnerToaster
      expand
      position="top-right"
      gap={8}
      visibleToasts={oneAtATime ? 1 : 4}
      containerAriaLabel={formatMessage(REGION)}
      offset={OFFSET}
      mobileOffset={OFFSET}
      className="pointer-events-auto z-300! font-[inherit]! [--width:22rem]!"
    />,
    useTopmostHost(),
  );
}

/** Moves the toasts into the element in fullscreen mode, including those already shown. */
function useTopmostHost(): HTMLElement {
  const [host] = useState(() => document.createElement('div'));
  const fullscreenElement = useFullscreenElement();
  useLayoutEffect(() => {
    (fullscreenElement ?? document.body).append(host);
    return () => host.remove();
  }, [host, fullscreenElement]);
  return host;
}

function ToastCard({ toast }: { readonly toast: Toast }) {
  const { id, title, description, action, variant = 'default' } = toast;
  const { formatMessage } = useAppIntl();
  const close = () => dismissToast(id);
  const swipe = useToastSwipe(close);
  const closeAfterAction = (event: MouseEvent) => !event.defaultPrevented && close();
  const failed = variant === 'destructive';
  // Most errors have a readable message, but that of a file that failed to load is only useful to developers.
  const isUnloaded = typeof description === 'string' && isStaleChunkError(description);
  return (
    <div className="lift">
      <div role={failed ? 'alert' : 'status'} className="toast cut frame" {...swipe}>
        {variant !== 'default' && (
          <span aria-hidden className={cn('absolute inset-y-0 start-0 w-1', failed ? 'hatch' : 'bg-success')} />
        )}
        <div className="min-w-0 flex-1 self-center py-3 ps-4">
          {title && <p className="font-semibold">{title}</p>}
          {description && (
            <div className="text-muted-foreground">
              {isUnloaded ? formatMessage(COMMON_MESSAGES.notLoaded) : description}
            </div>
          )}
          {/* oxlint-disable-next-line jsx-a11y/no-static-element-interactions, jsx-a11y/click-events-have-key-events -- only hears the click of the button inside */}
          {action && <div onClick={closeAfterAction}>{action}</div>}
        </div>
        <IconButton label={formatMessage(COMMON_MESSAGES.close)} className="m-1.5" onClick={close}>
          <X className="size-4" />
        </IconButton>
      </div>
    </div>
  );
}
