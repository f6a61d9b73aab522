import { useQueryClient } from '@tanstack/react-query';
import { Phone, PhoneOff } from 'lucide-react';
import { useEffect, useEffectEvent, useId, useLayoutEffect, type ReactNode } from 'react';
import { isAndroid } from '#src/core/config/platform.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { dismissNativeCallRing } from '#src/core/native/native-calls.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { closeOpenMenu } from '#src/shell/gestures/close-open-menu.ts';
import { useFullscreenElement } from '#src/shell/gestures/use-fullscreen-element.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { ChromeDialogContent, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { INCOMING_CALL } from '#src/dm/calls/call-notification.ts';
import { ConversationAvatar } from '#src/dm/ui/people/conversation-avatar.tsx';
import { startRingTone, stopRingTone } from '../audio/tones.ts';
import type { DmCallOffer } from './call-signals.ts';
import type { DirectCalls } from './direct-calls.ts';
import { notifyOfCall } from './notify-of-call.ts';
import { ringInOneTab } from './ring-in-one-tab.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'dmCallProvider.incomingTitle', defaultMessage: 'Incoming call' },
  declineCall: { id: 'dmCallProvider.declineCall', defaultMessage: 'Decline call' },
  decline: { id: 'dmCallProvider.decline', defaultMessage: 'Decline' },
  acceptCall: { id: 'dmCallProvider.acceptCall', defaultMessage: 'Accept call' },
  accept: { id: 'dmCallProvider.accept', defaultMessage: 'Accept' },
});

const AVATAR_PX = 96;
const stay = (event: Event) => event.preventDefault();

interface IncomingCallProps {
  readonly offer: DmCallOffer;
  readonly calls: Pick<DirectCalls, 'accept' | 'decline'>;
}

/** Rings until the call is answered, declined or over. */
export function IncomingCall({ calls, offer: { author, callId } }: IncomingCallProps) {
  const { formatMessage } = useAppIntl();
  const callerId = useId();
  const incoming = formatMessage(INCOMING_CALL);
  const people = { nostr: useNostr().nostr, queryClient: useQueryClient(), mediaPolicy: useMediaPolicy() };
  // As soon as the dialog is open, Escape no longer reaches the menu.
  useLayoutEffect(closeOpenMenu, []);
  const notify = useEffectEvent(() => notifyOfCall({ author, callId }, incoming, people));
  useEffect(() => {
    const stop = ringInOneTab(callId, () => {
      const releases = [startRinging(callId), notify()];
      return () => releases.forEach((release) => release());
    });
    return () => {
      stop();
      dismissNativeCallRing(callId);
    };
  }, [callId]);
  return (
    <Dialog open>
      <ChromeDialogContent
        title={formatMessage(MESSAGES.title)}
        hideClose
        portalContainer={useFullscreenElement()}
        aria-describedby={callerId}
        onEscapeKeyDown={stay}
        onInteractOutside={stay}
        // Focuses the dialog instead of its button, so that a user who is typing doesn't answer by accident.
        onOpenAutoFocus={(event) => {
          event.preventDefault();
          if (event.target instanceof HTMLElement) event.target.focus();
        }}
        contentClassName="grid justify-items-center gap-2 p-6 text-center"
      >
        <ConversationAvatar peers={[author]} sizePx={AVATAR_PX} />
        <p id={callerId} className="max-w-full truncate text-lg font-semibold">
          <UserName pubkey={author} />
        </p>
        <p className="animate-pulse text-muted-foreground">{incoming}</p>
        <div className="mt-4 flex gap-12">
          <RoundButton
            label={formatMessage(MESSAGES.declineCall)}
            caption={formatMessage(MESSAGES.decline)}
            // Some themes are monochrome, so only the button to accept is filled.
            className="border-2 border-destructive text-destructive"
            onClick={calls.decline}
          >
            <PhoneOff />
          </RoundButton>
          <RoundButton
            label={formatMessage(MESSAGES.acceptCall)}
            caption={formatMessage(MESSAGES.accept)}
            className="bg-success text-success-foreground"
            onClick={calls.accept}
          >
            <Phone />
          </RoundButton>
        </div>
      </ChromeDialogContent>
    </Dialog>
  );
}

interface RoundButtonProps {
  readonly label: string;
  readonly caption: string;
  readonly className: string;
  readonly onClick: () => void;
  readonly children: ReactNode;
}

const RoundButton = ({ caption, children, className, label, onClick }: RoundButtonProps) => (
  <span className="grid justify-items-center gap-2 text-sm">
    <button
      type="button"
      aria-label={label}
      onClick={onClick}
      className={cn('grid size-16 place-items-center rounded-full [&>svg]:size-7', className)}
    >
      {children}
    </button>
    <span aria-hidden>{caption}</span>
  </span>
);

function startRinging(callId: string): Release {
  const ring = () => {
    const isSeen = document.visibilityState === 'visible';
    if (isSeen) dismissNativeCallRing(callId);
    // While the page is hidden, the phone rings itself.
    if (isSeen || !isAndroid()) startRingTone();
  };
  ring();
  document.addEventListener('visibilitychange', ring);
  return () => {
    document.removeEventListener('visibilitychange', ring);
    stopRingTone();
  };
}
