import { useState } from 'react';
import type { MessageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';

/** Runs actions and reports failures. Each action is identified by its error message. */
export function useChannelAction() {
  const { formatMessage } = useAppIntl();
  const [running, setRunning] = useState<MessageDescriptor>();
  /** Resolves to whether the action succeeded. */
  const run = async (failure: MessageDescriptor, action: () => Promise<unknown>): Promise<boolean> => {
    setRunning(failure);
    try {
      await action();
      return true;
    } catch (error) {
      toastFailure(formatMessage(failure), error);
      return false;
    } finally {
      setRunning(undefined);
    }
  };
  return { isBusy: running !== undefined, running, run };
}
