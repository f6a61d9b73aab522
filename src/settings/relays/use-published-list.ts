import { useRef, useState } from 'react';
import { isPublishQueuedError } from '#src/core/contracts/errors.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toast.ts';

const MESSAGES = messageDescriptorMap({
  failed: { id: 'relaysSettings.publishFailed', defaultMessage: 'Saved on this device only' },
});

type Urls = readonly string[];

/**
 * A list of the settings that the account also publishes for its other programs. What is shown is what was chosen last,
 * also while the editions before it are still on their way.
 */
export function usePublishedList(
  stored: Urls,
  save: (urls: Urls) => void,
  publish: ((urls: Urls) => Promise<unknown>) | undefined,
): readonly [Urls, (urls: Urls) => void] {
  const { formatMessage } = useAppIntl();
  const [chosen, setChosen] = useState<Urls>();
  const latest = useRef<Urls>(undefined);
  const change = async (urls: Urls) => {
    save(urls);
    if (!publish) return;
    latest.current = urls;
    setChosen(urls);
    try {
      await publish(urls);
    } catch (error) {
      if (!isPublishQueuedError(error)) {
        toast({
          variant: 'destructive',
          title: formatMessage(MESSAGES.failed),
          description: (error as Error).message,
        });
      }
    }
    if (latest.current !== urls) return;
    // An edition from before may have come into the settings meanwhile.
    save(urls);
    setChosen(undefined);
  };
  return [chosen ?? stored, (urls) => void change(urls)];
}
