import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { formatList, translate } from '#src/i18n/translate.ts';
import { downloadLocationText } from '#src/media/device/save-to-device.ts';
import { exportRecording, type RecordingExport } from '#src/media/recording/export-recording.ts';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { RECORDING_STOPPED } from './messages.ts';

const MESSAGES = messageDescriptorMap({
  saved: { id: 'callRecorder.savedTitle', defaultMessage: 'Recording saved' },
  savedFiles: {
    id: 'callRecorder.savedDescription',
    defaultMessage: '{count, plural, one {# file} other {# files}}: {names}',
  },
  saveFailed: { id: 'callRecorder.saveFailedTitle', defaultMessage: "Couldn't save the recording" },
});

/**
 * Saves the recording and tells the user the result. If that fails, the files stay on the device until the next start.
 */
export async function saveRecording(finished: Promise<RecordingExport>): Promise<void> {
  try {
    const { count, location, names } = await exportRecording(await finished);
    if (count === 0) {
      // Nobody was recorded.
      toast({ title: translate(RECORDING_STOPPED) });
      return;
    }
    const description = translate(MESSAGES.savedFiles, { count, names: formatList(names) });
    toast({
      title: translate(MESSAGES.saved),
      description: location ? `${description}. ${downloadLocationText(location)}` : description,
    });
  } catch (error) {
    console.error('call recording: could not save', error);
    toastFailure(translate(MESSAGES.saveFailed), error);
  }
}
