import { useRef, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';

const MESSAGES = messageDescriptorMap({
  failed: { id: 'relaysSettings.publishFailed', defaultMessage: 'Saved on this device only' },
});

type Urls = readonly string[];

/**
 * A list in the settings that the account also publishes for other apps. Shows the latest choice, even while earlier
 * versions are still being published.
 */
export function usePublishedList(
  stored: Urls,
  save: (urls: Urls, isPublished: boolean) => void,
  publish: ((urls: Urls, seen: Urls) => Promise<Urls>) | undefined,
): readonly [Urls, (urls: Urls) => void] {
  const { formatMessage } = useAppIntl();
  const [chosen, setChosen] = useState<Urls>();
  const latest = useRef<Urls>(undefined);
  /**
   * Everything that the user has seen in the list, including entries removed by a version that could not be published.
   */
  const seen = useRef<Urls>([]);
  const shown = chosen ?? stored;
  const change = async (urls: Urls) => {
    let published: Urls | undefined;
    save(urls, false);
    if (!publish) return;
    seen.current = [...new Set([...seen.current, ...shown])];
    latest.current = urls;
    setChosen(urls);
    try {
      published = await publish(urls, seen.current);
    } catch (error) {
      toast({
        variant: 'destructive',
        title: formatMessage(MESSAGES.failed),
        description: (error as Error).message,
      });
    }
    if (latest.current !== urls) return;
    // An older version may have been written to the settings meanwhile.
    save(published ?? urls, published !== undefined);
    setChosen(undefined);
  };
  return [shown, (urls) => void change(urls)];
}
