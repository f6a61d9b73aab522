import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useEffectEvent, useRef } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ToastAction } from '#src/shell/ui/toasts/toast-action.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useCallFeatures } from '../context.ts';
import { cachedDisplayName } from './cached-display-name.ts';
import { DONT_RECORD_ME, YOU_REFUSE } from './messages.ts';
import { setNoRecord } from './no-record.ts';

const MESSAGES = messageDescriptorMap({
  started: { id: 'callRecorder.startedTitle', defaultMessage: '{name} is recording this call' },
  startedDescription: {
    id: 'callRecorder.startedDescription',
    defaultMessage: 'Your voice is being recorded. Block recording to be left out of it.',
  },
  stoppedBy: { id: 'callRecorder.stoppedByTitle', defaultMessage: '{name} stopped recording' },
});

/** After a channel gets new keys, participants announce their state again, which must not cause notices. */
const SILENCE_MS = 5_000;

/** Notifies the user when another person starts or stops recording. */
export function RecordingNotices() {
  const { formatMessage } = useAppIntl();
  const { user } = useCurrentUser();
  const queryClient = useQueryClient();
  const { recording: signals } = useCallFeatures();
  const others = [...(signals?.recorders ?? [])].filter((pubkey) => pubkey !== user?.pubkey).join();
  const known = useRef<readonly string[]>([]);

  const toastStarted = (name: string) => {
    const title = formatMessage(MESSAGES.started, { name });
    if (signals?.noRecord) return toast({ title, description: formatMessage(YOU_REFUSE) });
    const label = formatMessage(DONT_RECORD_ME);
    const refuse = (
      <ToastAction altText={label} onClick={() => setNoRecord(true)}>
        {label}
      </ToastAction>
    );
    return toast({ title, description: formatMessage(MESSAGES.startedDescription), action: refuse });
  };
  const nameOf = (pubkey: string) => cachedDisplayName(queryClient, pubkey);
  const toastNew = useEffectEvent((recorders: readonly string[]) => {
    for (const pubkey of recorders) if (!known.current.includes(pubkey)) toastStarted(nameOf(pubkey));
    known.current = [...new Set([...known.current, ...recorders])];
  });
  const toastGone = useEffectEvent((recorders: readonly string[]) => {
    const gone = known.current.filter((pubkey) => !recorders.includes(pubkey));
    for (const pubkey of gone) toast({ title: formatMessage(MESSAGES.stoppedBy, { name: nameOf(pubkey) }) });
    known.current = recorders;
  });
  useEffect(() => {
    const recorders = others ? others.split(',') : [];
    toastNew(recorders);
    const timer = setTimeout(() => toastGone(recorders), SILENCE_MS);
    return () => clearTimeout(timer);
  }, [others]);
  return null;
}
