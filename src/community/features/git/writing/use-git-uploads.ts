import { useState } from 'react';
import { messageDescriptor } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useMediaUploads } from '#src/media/upload/use-upload-file.ts';
import { toastFailure } from '#src/shell/ui/toasts/toast.ts';

const FAILED = messageDescriptor({
  id: 'useGitAttachmentUploads.failed',
  defaultMessage: "Couldn't upload attachment",
});

export interface GitUploads {
  /** Uploads the files one after another. */
  readonly attach: (files: readonly File[]) => Promise<void>;
  readonly isUploading: boolean;
  /** The `imeta` tags of those files whose URLs are in the text. */
  readonly mediaFor: (text: string) => readonly (readonly string[])[];
}

/** Uploads files for a public text. Calls `onUploaded` with each URL. */
export function useGitUploads(onUploaded: (url: string) => void): GitUploads {
  const { formatMessage } = useAppIntl();
  const { upload } = useMediaUploads();
  const [known, setKnown] = useState<ReadonlyMap<string, readonly string[]>>(new Map());
  const [running, setRunning] = useState(0);
  return {
    isUploading: running > 0,
    async attach(files) {
      setRunning((count) => count + 1);
      for (const file of files) {
        try {
          const tags = await upload(file);
          const url = tags[0]?.[1] ?? '';
          setKnown((before) => new Map(before).set(url, ['imeta', ...tags.map((tag) => tag.join(' '))]));
          onUploaded(url);
        } catch (error) {
          toastFailure(formatMessage(FAILED), error);
        }
      }
      setRunning((count) => count - 1);
    },
    mediaFor(text) {
      const words = new Set(text.split(/\s+/));
      return [...known].flatMap(([url, tag]) => (words.has(url) ? [tag] : []));
    },
  };
}
