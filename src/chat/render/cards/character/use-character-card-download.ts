import { useState } from 'react';
import { sanitizeFileName } from '#src/core/media/file-names.ts';
import { useBlossomServers } from '#src/core/media/use-media-policy.ts';
import { useMediaSources } from '#src/core/media/use-source-fallback.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { CharacterCard } from '#src/media/cards/parse-character-card.ts';
import { downloadLocationText, saveBytesToDevice } from '#src/media/device/save-to-device.ts';
import { fetchFile } from '#src/media/files/fetch-file.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import type { ContentImageRef } from '#src/chat/render/text/types.ts';

const MESSAGES = messageDescriptorMap({
  saved: { id: 'characterCard.saved', defaultMessage: 'Saved' },
  failed: { id: 'characterCard.downloadFailed', defaultMessage: 'Download failed' },
});
const MAX_BYTES = 512 * 2 ** 20;

/** Saves the original image, which contains the card. */
export function useCharacterCardDownload({ name }: CharacterCard, { encryption, fallbacks, url }: ContentImageRef) {
  const { formatMessage } = useAppIntl();
  const [isBusy, setIsBusy] = useState(false);
  const { sources } = useMediaSources(url, fallbacks);
  const servers = useBlossomServers();
  const save = async () => {
    setIsBusy(true);
    try {
      const bytes = await fetchFile({ sources, servers, encryption }, { maxBytes: MAX_BYTES });
      const location = await saveBytesToDevice(`${sanitizeFileName(name)}.png`, bytes, 'image/png');
      toast({ title: formatMessage(MESSAGES.saved), description: downloadLocationText(location) });
    } catch {
      toast({ title: formatMessage(MESSAGES.failed), description: name, variant: 'destructive' });
    }
    setIsBusy(false);
  };
  return { isBusy, download: () => void save() };
}
