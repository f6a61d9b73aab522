import { useContext, useEffect, useEffectEvent, useRef, useState } from 'react';
import { nowMs } from '#src/core/clock.ts';
import { getActivePubkey } from '#src/core/config/active-account.ts';
import { blossomExpiration } from '#src/core/media/media-servers.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { lazyModule } from '#src/core/waves.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { blossomErrorReason } from '#src/media/upload/refusals.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { useIsCovered } from '#src/shell/gestures/covers.ts';
import { toast, type ToastHandle } from '#src/shell/ui/toasts/toast.ts';
import { imetaTagOf } from '../attach/attachment-entries.ts';
import { uploadSealed } from '../attach/upload-attachment.ts';
import { buildMessageTags } from '../message-tags.ts';
import { toastWithRetry } from '../toast-with-retry.tsx';
import type { ChatWriting } from '../types.ts';
import { recordVoice, type VoiceRecorder } from './record-voice.ts';
import { voiceFileExtension, type VoiceRecording } from './voice-recording.ts';

const MESSAGES = messageDescriptorMap({
  notSent: { id: 'chatComposer.messageNotSent', defaultMessage: 'Message not sent' },
  failed: { id: 'chatComposer.voiceFailed', defaultMessage: 'Failed to send voice message.' },
  micDenied: { id: 'chatComposer.micDenied', defaultMessage: 'Microphone access denied' },
  micDeniedDescription: {
    id: 'chatComposer.micDeniedDescription',
    defaultMessage: 'Please allow microphone access to record voice messages.',
  },
});

export type VoiceState =
  | { readonly status: 'idle' }
  | { readonly status: 'recording'; readonly seconds: number; readonly levels: readonly number[] }
  /** The recording reached its maximum length or couldn't be sent, and the user decides what to do. */
  | { readonly status: 'recorded'; readonly recording: VoiceRecording }
  | { readonly status: 'sending'; readonly recording: VoiceRecording };

const IDLE: VoiceState = { status: 'idle' };

const loadCopying = lazyModule('elsewhere', () => import('./to-whole-mp4.ts'));

/** Converts the recording for all browsers, or returns it unchanged if that fails. */
const makePlayable = async (audio: Blob): Promise<Blob> => {
  try {
    return await (await loadCopying.ahead()).toWholeMp4(audio);
  } catch {
    return audio;
  }
};

/** Toasts for recordings that couldn't be sent after their chat was closed. They hold the only copy. */
const offered = new Set<ToastHandle>();

function offerElsewhere(notice: ToastHandle): void {
  // Another account must not send the recording.
  registerExitReset('voice messages', () => {
    for (const each of offered) each.dismiss();
    offered.clear();
  });
  offered.add(notice);
}

/** Recordings whose chats were left, by composer. They are only in memory. */
const waiting = new Map<string, Promise<VoiceRecording>>();

function keepRecording(composerKey: string, recording: Promise<VoiceRecording>): void {
  registerExitReset('waiting voice messages', () => waiting.clear());
  waiting.set(composerKey, recording);
}

interface Running {
  readonly ending: AbortController;
  /** Set once the microphone is open. */
  recorder?: VoiceRecorder;
}

export interface VoiceMessage {
  readonly state: VoiceState;
  readonly start: () => Promise<void>;
  readonly discard: () => void;
  /** Stops the recording first if necessary. */
  readonly send: () => Promise<void>;
}

/**
 * Handles a voice message from recording to sending. Leaving or covering the chat while recording releases the
 * microphone. What was recorded waits for the user to return.
 */
export function useVoiceMessage(composerKey: string, chat: ChatWriting, onSent: () => void): VoiceMessage {
  const { formatMessage } = useAppIntl();
  const { user } = useContext(CurrentUserContext);
  const uploads = useMediaUploads();
  const [state, setState] = useState(IDLE);
  const running = useRef<Running>(undefined);
  const isHere = useRef(false);
  const [writer] = useState(getActivePubkey);
  const leave = useEffectEvent(() => {
    const { ending, recorder } = running.current ?? {};
    running.current = undefined;
    // Another account must not find the recording.
    if (getActivePubkey() !== writer) return ending?.abort();
    if (state.status === 'recorded') keepRecording(composerKey, Promise.resolve(state.recording));
    if (!recorder) return ending?.abort();
    keepRecording(composerKey, recorder.recording);
    recorder.stop();
  });
  useEffect(() => {
    isHere.current = true;
    const recording = waiting.get(composerKey);
    void recording?.then((kept) => {
      if (!isHere.current || waiting.get(composerKey) !== recording) return;
      waiting.delete(composerKey);
      setState({ status: 'recorded', recording: kept });
    });
    return () => {
      isHere.current = false;
      leave();
    };
  }, [composerKey]);

  const discard = () => {
    running.current?.ending.abort();
    running.current = undefined;
    setState(IDLE);
  };
  const isCovered = useIsCovered();
  const stopUnseen = useEffectEvent(() => {
    if (running.current?.recorder) running.current.recorder.stop();
    else if (running.current) discard(); // The microphone isn't open yet.
  });
  useEffect(() => {
    if (isCovered) stopUnseen();
  }, [isCovered]);

  const upload = async (recording: VoiceRecording) => {
    const { isEncrypted = false, lifetimeSecs = 0 } = chat.attachments ?? {};
    const { seconds, waveform } = recording;
    const audio = await makePlayable(recording.audio);
    const name = `voice-message-${nowMs()}${voiceFileExtension(audio.type)}`;
    const { url, encryption } = await uploadSealed(new File([audio], name, { type: audio.type }), {
      uploads,
      isEncrypted,
      signal: new AbortController().signal, // Never aborted: the upload continues if the user leaves the chat.
      expiration: blossomExpiration(lifetimeSecs, nowMs()),
    });
    const entries = [
      ['url', url],
      ['m', audio.type],
      ['waveform', waveform.join(' ')],
      ['duration', String(Math.round(seconds))],
    ] as const;
    return { url, tag: imetaTagOf({ url, encryption, entries, label: name }) };
  };
  const sendRecording = async (recording: VoiceRecording) => {
    if (!user) return;
    setState({ status: 'sending', recording });
    try {
      const { url, tag } = await upload(recording);
      const tags = buildMessageTags(url, {
        groupId: chat.groupId,
        relayUrl: chat.relayUrl,
        sealed: chat.sealed ?? false,
        me: user.pubkey,
        replyTo: chat.replyTo,
        quotes: [],
        emojis: [],
        attachmentTags: [tag],
        roles: [],
        pickedRoleIds: new Set(),
      });
      await chat.sendOverride(url, tags);
      setState(IDLE);
      // The user may be replying in another chat by now, which must not be reset.
      if (!isHere.current) return;
      onSent();
      chat.onSent?.();
    } catch (error) {
      setState({ status: 'recorded', recording });
      const description = [formatMessage(MESSAGES.failed), blossomErrorReason(error)].filter(Boolean).join(' ');
      const failure = { title: formatMessage(COMMON_MESSAGES.error), description, variant: 'destructive' } as const;
      const isHeard = isHere.current || getActivePubkey() !== user.pubkey;
      if (isHeard) toast(failure);
      else offerElsewhere(toastWithRetry(failure, () => void sendRecording(recording)));
    }
  };
  return {
    state,
    async start() {
      if (running.current) return;
      const run: Running = { ending: new AbortController() };
      running.current = run;
      try {
        const { signal } = run.ending;
        const onLevel = (seconds: number, levels: readonly number[]) =>
          setState({ status: 'recording', seconds, levels });
        run.recorder = await recordVoice({ signal, onLevel });
        loadCopying.ahead().catch(() => {});
        onLevel(0, []);
        const recording = await run.recorder.recording;
        if (running.current !== run) return;
        running.current = undefined;
        setState({ status: 'recorded', recording });
      } catch {
        if (run.ending.signal.aborted) return;
        running.current = undefined;
        const [title, description] = [formatMessage(MESSAGES.micDenied), formatMessage(MESSAGES.micDeniedDescription)];
        toast({ title, description, variant: 'destructive' });
      }
    },
    discard,
    async send() {
      const refusal = chat.canSend?.();
      if (refusal) {
        toast({ title: formatMessage(MESSAGES.notSent), description: refusal, variant: 'destructive' });
      } else if (state.status === 'recorded') {
        await sendRecording(state.recording);
      } else if (running.current?.recorder) {
        const { recorder } = running.current;
        running.current = undefined;
        recorder.stop();
        await sendRecording(await recorder.recording);
      }
    },
  };
}
