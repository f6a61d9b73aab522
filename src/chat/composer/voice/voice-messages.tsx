// The microphone button beside an empty text box, and the bar that replaces the box while recording.
import { Mic, SendHorizontal, Trash2 } from 'lucide-react';
import { useEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { formatDuration } from '#src/core/time-format.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { cn } from '#src/shell/ui/cn.ts';
import { returnFocus } from '#src/shell/ui/focus/focus-return.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { UNTIL_RELOAD } from '../../timeline/dom-attributes.ts';
import type { ChatWriting } from '../types.ts';
import { canRecordVoice } from './record-voice.ts';
import { useVoiceMessage, type VoiceMessage, type VoiceState } from './use-voice-message.ts';

const MESSAGES = messageDescriptorMap({
  voiceMessage: { id: 'chatComposer.voiceMessage', defaultMessage: 'Voice message' },
  sending: { id: 'chatComposer.sending', defaultMessage: 'Sending...' },
});

const MIN_SECONDS = 0.5;
const SHOWN_LEVELS = 60;

export interface VoiceMessagesProps {
  readonly chat: ChatWriting;
  readonly composerKey: string;
  /** Nothing is written or attached. */
  readonly isOffered: boolean;
  /** The element in which the bar is shown. */
  readonly place: HTMLElement | null;
  readonly onSent: () => void;
}

export function VoiceMessages({ chat, composerKey, isOffered, onSent, place }: VoiceMessagesProps) {
  const { formatMessage } = useAppIntl();
  const message = useVoiceMessage(composerKey, chat, onSent);
  const isIdle = message.state.status === 'idle';
  return (
    <>
      {isOffered && isIdle && canRecordVoice() && (
        <IconButton
          data-microphone
          label={formatMessage(MESSAGES.voiceMessage)}
          // This button replaces the send button, so the second click of a double click on that one lands here.
          onClick={({ detail }) => detail < 2 && void message.start()}
          className="size-9 rounded-md touch:size-11"
        >
          <Mic className="size-5" />
        </IconButton>
      )}
      {!isIdle && place && createPortal(<RecordingBar {...message} />, place)}
    </>
  );
}

function RecordingBar({ state, discard, send }: VoiceMessage) {
  const { formatMessage } = useAppIntl();
  const bar = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const text = bar.current?.closest('.composer-box')?.querySelector('textarea');
    // The microphone button is gone. Without a new focus, the next key could trigger something else.
    bar.current?.focus({ preventScroll: true });
    return () => {
      // The text box couldn't take the focus while the bar replaced it.
      if (text?.isConnected) returnFocus(text);
    };
  }, []);
  const { levels, seconds } = soundOf(state);
  const isSending = state.status === 'sending';
  return (
    <div
      ref={bar}
      {...{ [UNTIL_RELOAD]: '' }}
      data-instead-of-text
      role="group"
      tabIndex={-1}
      aria-label={formatMessage(MESSAGES.voiceMessage)}
      className="flex min-h-9 items-center gap-2 pl-2 outline-none touch:min-h-11"
    >
      <span
        aria-hidden
        className={cn(
          'size-2.5 flex-none rounded-full bg-current',
          state.status === 'recording' ? 'animate-pulse' : 'invisible',
        )}
      />
      <span className="num text-sm">{formatDuration(Math.floor(seconds))}</span>
      <span aria-hidden className="flex h-6 min-w-0 flex-1 items-center justify-end gap-0.5 overflow-hidden">
        {levels.slice(-SHOWN_LEVELS).map((level, index) => (
          <span
            key={index}
            className="w-0.75 flex-none rounded-full bg-muted-foreground forced-color-adjust-none forced-colors:bg-[CanvasText]"
            style={{ height: 3 + (level / 100) * 21 }}
          />
        ))}
      </span>
      <IconButton
        label={formatMessage(COMMON_MESSAGES.cancel)}
        disabled={isSending}
        onClick={discard}
        className="size-9 rounded-md touch:size-11"
      >
        <Trash2 className="size-5" />
      </IconButton>
      <Button
        variant="primary"
        size="small"
        // Fits into the round corner of the box.
        className="me-1"
        icon={<SendHorizontal />}
        busy={isSending}
        disabled={seconds < MIN_SECONDS}
        onClick={() => void send()}
      >
        {formatMessage(isSending ? MESSAGES.sending : COMMON_MESSAGES.send)}
      </Button>
    </div>
  );
}

function soundOf(state: VoiceState): { readonly seconds: number; readonly levels: readonly number[] } {
  if (state.status === 'idle') return { seconds: 0, levels: [] };
  if (state.status === 'recording') return state;
  return { seconds: state.recording.seconds, levels: state.recording.waveform };
}
