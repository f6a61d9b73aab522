import { Hand, Mic, MicOff, PhoneOff, SmilePlus, Video, VideoOff } from 'lucide-react';
import { Track } from 'livekit-client';
import { useRef, useState, type ComponentProps, type MouseEvent } from 'react';
import { reasonOr } from '#src/core/reason-of.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { leaveFocusToPage } from '#src/shell/ui/focus/focus-return.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Popover, PopoverContent, PopoverTrigger } from '#src/shell/ui/overlays/popover.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { playLeaveTone } from '../audio/tones.ts';
import { useCall, useCallFeatures } from '../context.ts';
import { toggleWaitingDevice, useWaitingDevices } from '../rooms/connection/waiting-devices.ts';
import { useMediaRoom, useOwnParticipant } from '../rooms/room-state.ts';
import type { PushToTalkRuntime } from './push-to-talk.ts';
import { useMicToggle } from './use-mic-toggle.ts';

const MESSAGES = messageDescriptorMap({
  talking: { id: 'callControls.talking', defaultMessage: 'Talking. Click to mute and stop push to talk' },
  holdToTalk: { id: 'callControls.holdToTalk', defaultMessage: 'Hold {key} to talk' },
  holdShortcutToTalk: { id: 'callControls.holdShortcutToTalk', defaultMessage: 'Hold your shortcut to talk' },
  muteMic: { id: 'callControls.muteMic', defaultMessage: 'Mute microphone' },
  unmuteMic: { id: 'callControls.unmuteMic', defaultMessage: 'Unmute microphone' },
  cameraOff: { id: 'callControls.cameraOff', defaultMessage: 'Turn off camera' },
  cameraOn: { id: 'callControls.cameraOn', defaultMessage: 'Turn on camera' },
  cameraFailed: { id: 'callControls.cameraFailed', defaultMessage: "Couldn't turn on the camera" },
  cameraUnavailable: { id: 'callControls.cameraUnavailable', defaultMessage: 'The camera is unavailable.' },
  leave: { id: 'callControls.leave', defaultMessage: 'Leave call' },
  lowerHand: { id: 'callControls.lowerHand', defaultMessage: 'Lower hand' },
  raiseHand: { id: 'callControls.raiseHand', defaultMessage: 'Raise hand' },
  reactions: { id: 'callControls.reactions', defaultMessage: 'Reactions' },
  react: { id: 'callControls.react', defaultMessage: 'React {emoji}' },
});

const CALL_REACTION_EMOJIS = ['👍', '❤️', '😂', '🎉', '😮', '😢', '🙏', '👏'];

export interface CallButtonProps {
  readonly className?: string | undefined;
}

export function MicButton({ className }: CallButtonProps) {
  const { formatMessage } = useAppIntl();
  const { isMicrophoneEnabled, pushToTalk, toggle } = useMicToggle();
  const label = micLabel(pushToTalk, isMicrophoneEnabled);
  return (
    <IconButton
      label={formatMessage(label, { key: pushToTalk.bindingLabel ?? '' })}
      className={cn(!isMicrophoneEnabled && 'bg-destructive/15 text-destructive!', className)}
      onClick={() => void toggle()}
    >
      {isMicrophoneEnabled ? <Mic /> : <MicOff />}
    </IconButton>
  );
}

function micLabel({ ready, pressed, bindingLabel }: PushToTalkRuntime, isOn: boolean) {
  if (!ready) return isOn ? MESSAGES.muteMic : MESSAGES.unmuteMic;
  if (pressed) return MESSAGES.talking;
  return bindingLabel ? MESSAGES.holdToTalk : MESSAGES.holdShortcutToTalk;
}

export function CameraButton({ className }: CallButtonProps) {
  const { formatMessage } = useAppIntl();
  const room = useMediaRoom();
  const isSending = useOwnParticipant()?.hasCamera === true;
  const waiting = useWaitingDevices(room);
  const isOn = waiting?.has(Track.Source.Camera) ?? isSending;
  const toggle = async () => {
    if (waiting) return toggleWaitingDevice(room, Track.Source.Camera);
    try {
      await room.localParticipant.setCameraEnabled(!isOn);
    } catch (error) {
      console.warn('failed to toggle camera', error);
      if (isOn) return;
      toast({
        title: formatMessage(MESSAGES.cameraFailed),
        description: reasonOr(error, formatMessage(MESSAGES.cameraUnavailable)),
        variant: 'destructive',
      });
    }
  };
  return (
    <IconButton
      label={formatMessage(isOn ? MESSAGES.cameraOff : MESSAGES.cameraOn)}
      data-control="camera"
      className={cn(isOn && 'bg-wash-2 text-foreground!', className)}
      onClick={() => void toggle()}
    >
      {isOn ? <Video /> : <VideoOff />}
    </IconButton>
  );
}

export function LeaveCallButton({ className }: CallButtonProps) {
  const { formatMessage } = useAppIntl();
  const { leaveCall } = useCall();
  const leave = ({ currentTarget }: MouseEvent<HTMLElement>) => {
    playLeaveTone();
    leaveFocusToPage(currentTarget);
    leaveCall();
  };
  return (
    <IconButton
      label={formatMessage(MESSAGES.leave)}
      className={cn('bg-destructive! text-destructive-foreground!', className)}
      onClick={leave}
    >
      <PhoneOff />
    </IconButton>
  );
}

export function RaiseHandButton({ className }: CallButtonProps) {
  const { formatMessage } = useAppIntl();
  const { enabled, myHandRaised, toggleHand } = useCallFeatures();
  return (
    enabled && (
      <IconButton
        label={formatMessage(myHandRaised ? MESSAGES.lowerHand : MESSAGES.raiseHand)}
        aria-pressed={myHandRaised}
        className={cn(myHandRaised && 'bg-warning! text-warning-foreground!', className)}
        onClick={toggleHand}
      >
        <Hand />
      </IconButton>
    )
  );
}

export function ReactionsButton({ className }: CallButtonProps) {
  const { formatMessage } = useAppIntl();
  const { enabled, sendReaction } = useCallFeatures();
  const [isOpen, setIsOpen] = useState(false);
  const trigger = useRef<HTMLButtonElement>(null);
  const react = (emoji: string) => {
    sendReaction(emoji);
    setIsOpen(false);
  };
  return (
    enabled && (
      <Popover open={isOpen} onOpenChange={setIsOpen}>
        <PopoverTrigger asChild>
          <IconButton ref={trigger} label={formatMessage(MESSAGES.reactions)} className={className}>
            <SmilePlus />
          </IconButton>
        </PopoverTrigger>
        <PopoverContent
          aria-label={formatMessage(MESSAGES.reactions)}
          className="grid grid-cols-4 gap-1"
          onPointerDownOutside={(event) => pressBeside(trigger.current, event)}
        >
          {CALL_REACTION_EMOJIS.map((emoji) => (
            <IconButton
              key={emoji}
              label={formatMessage(MESSAGES.react, { emoji })}
              className="size-10! text-xl"
              onClick={() => react(emoji)}
            >
              {emoji}
            </IconButton>
          ))}
        </PopoverContent>
      </Popover>
    )
  );
}

type PressOutside = NonNullable<ComponentProps<typeof PopoverContent>['onPointerDownOutside']>;

/**
 * On touch screens, the open reactions block the page. The call's buttons beside their own must still react to the first
 * tap, above all those that leave and mute.
 */
function pressBeside(trigger: HTMLElement | null, { detail }: Parameters<PressOutside>[0]): void {
  const { clientX, clientY, target } = detail.originalEvent;
  const bar = trigger?.parentElement;
  if (!bar || bar.contains(target as Node)) return; // Not blocked, so the press itself has reached the button.
  const pressed = [...bar.querySelectorAll('button')].find((button) => {
    const { bottom, left, right, top } = button.getBoundingClientRect();
    return left <= clientX && clientX < right && top <= clientY && clientY < bottom;
  });
  if (pressed !== trigger) pressed?.click();
}
