import { MessageCircleWarning, Phone } from 'lucide-react';
import { useRef, useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { needsDecryptConsent, useDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { defaultVoiceBrokers } from '#src/core/voice/brokers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { leaveFocusToPage } from '#src/shell/ui/focus/focus-return.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { MountWhenOpened } from '#src/shell/ui/overlays/mount-when-opened.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { useComposerAnchor } from '#src/chat/timeline/message/menu/composer-anchor.ts';
import { useDmCall } from '../../calls/dm-call-context.ts';
import { useDmCallPeerLikelihood } from '../../side/use-call-likelihood.ts';

const MESSAGES = messageDescriptorMap({
  join: { id: 'dmsPage.call.join', defaultMessage: 'Join voice call' },
  start: { id: 'dmsPage.call.start', defaultMessage: 'Start voice call' },
  silent: {
    id: 'dmsPage.call.silentHere',
    defaultMessage: "Start voice call (calls to you don't ring here, since OSTREL may not decrypt)",
  },
  warnTitle: { id: 'dmsPage.call.warnTitle', defaultMessage: 'Message them before you call' },
  warnHeading: { id: 'dmsPage.call.warnHeading', defaultMessage: 'message them before you call' },
  warning: {
    id: 'dmsPage.call.warnDescription',
    defaultMessage:
      "{name} probably won't get your call yet. Calls only ring for people who follow you or have messaged you. Send them a message, and once they reply, you can call.",
  },
  anyway: { id: 'dmsPage.call.anyway', defaultMessage: 'Call anyway' },
  message: { id: 'dmsPage.call.sendMessage', defaultMessage: 'Send a message' },
});

interface DmCallButtonProps {
  readonly peer: Pubkey;
  /** Whether the conversation contains a message from them. */
  readonly hasWritten: boolean;
}

/** Calls a user or answers their call. During the call, shows its participants instead. */
export function DmCallButton({ hasWritten, peer }: DmCallButtonProps) {
  const { canCall, caller, People, talkingWith } = useDmCall();
  const self = useCurrentUser().user?.pubkey;
  const isTalking = talkingWith === peer;
  const isOffered = canCall && (caller === peer || defaultVoiceBrokers().length > 0);
  return (
    <>
      {(isTalking || caller === peer) && People && (
        <SeldomPart>
          <People peer={peer} />
        </SeldomPart>
      )}
      {isOffered && peer !== self && !isTalking && <CallButton peer={peer} hasWritten={hasWritten} />}
    </>
  );
}

/** The button disappears when the call starts, so its focus moves to the page. */
const passFocusToPage = (button: HTMLElement | null) => () => leaveFocusToPage(button);

function CallButton({ hasWritten, peer }: DmCallButtonProps) {
  const { formatMessage } = useAppIntl();
  const { acceptCall, caller, startCall } = useDmCall();
  const { user } = useCurrentUser();
  const { declined } = useDecryptConsent();
  const isSilent = declined && user !== undefined && needsDecryptConsent(user.method);
  const [isWarning, setWarning] = useState(false);
  const [isCalling, setCalling] = useState(false);
  const isRinging = caller === peer;
  const isUnheard = useDmCallPeerLikelihood(peer, hasWritten) === 'unlikely' && !isRinging;
  const call = async () => {
    setWarning(false);
    setCalling(true);
    await startCall(peer);
    setCalling(false);
  };
  return (
    <>
      <IconButton
        label={formatMessage(isRinging ? MESSAGES.join : isSilent ? MESSAGES.silent : MESSAGES.start)}
        {...(isUnheard && { 'data-tip': formatMessage(MESSAGES.warnTitle), 'aria-haspopup': 'dialog' })}
        ref={passFocusToPage}
        aria-disabled={isCalling}
        className={cn('touch:size-11', isRinging && 'animate-pulse text-success', isUnheard && 'opacity-50')}
        onClick={() => {
          if (isCalling) return;
          if (isRinging) acceptCall();
          else if (isUnheard) setWarning(true);
          else void call();
        }}
      >
        <Phone />
      </IconButton>
      <MountWhenOpened open={isWarning}>
        <CallWarning peer={peer} isOpen={isWarning} onClose={() => setWarning(false)} onCall={() => void call()} />
      </MountWhenOpened>
    </>
  );
}

interface CallWarningProps {
  readonly peer: Pubkey;
  readonly isOpen: boolean;
  readonly onClose: () => void;
  readonly onCall: () => void;
}

/** Warns the user that calls from strangers don't ring. */
function CallWarning({ isOpen, onCall, onClose, peer }: CallWarningProps) {
  const { formatMessage } = useAppIntl();
  const composer = useComposerAnchor();
  const isWriting = useRef(false);
  const write = () => {
    isWriting.current = true;
    onClose();
  };
  return (
    <Dialog open={isOpen} onOpenChange={(open) => !open && onClose()}>
      <ChromeDialogContent
        title={formatMessage(MESSAGES.warnTitle)}
        onCloseAutoFocus={(event) => {
          if (!isWriting.current) return;
          isWriting.current = false;
          event.preventDefault();
          composer.current?.querySelector('textarea')?.focus();
        }}
      >
        <ChromeDialogHeader
          tone="warning"
          icon={<MessageCircleWarning />}
          title={formatMessage(MESSAGES.warnHeading)}
          description={formatMessage(MESSAGES.warning, { name: <UserName key="name" pubkey={peer} /> })}
        />
        <ChromeDialogFooter>
          <Button onClick={onCall}>{formatMessage(MESSAGES.anyway)}</Button>
          <Button variant="primary" onClick={write}>
            {formatMessage(MESSAGES.message)}
          </Button>
        </ChromeDialogFooter>
      </ChromeDialogContent>
    </Dialog>
  );
}
