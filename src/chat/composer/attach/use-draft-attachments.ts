import { useEffect, useRef } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { formatList, translate } from '#src/i18n/translate.ts';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { draftReady, GOES_WITH_PAGE, readComposerDraft, saveComposerDraft } from '../draft/composer-drafts.ts';
import { attachmentLabelFromUrl, entryOf } from './attachment-entries.ts';
import type { Tray } from './tray.ts';
import { isStored, type TrayItem } from './types.ts';

const MESSAGES = messageDescriptorMap({
  missing: { id: 'chatComposer.filesMissing', defaultMessage: 'Files missing from your draft' },
  missingDescription: {
    id: 'chatComposer.filesMissingDescription',
    defaultMessage: "{names} couldn't come along to the page that opened anew. Attach them again.",
  },
});

/**
 * Stores the attached files with the draft, also for the next page load. The keys of encrypted files are never stored,
 * so only the names of these, and of pending uploads, are kept.
 */
export function useDraftAttachments(key: string, items: readonly TrayItem[], tray: Tray): void {
  const stored = useRef<string>(undefined);
  useEffect(() => {
    let isGone = false;
    void draftReady(key).then(() => {
      if (isGone) return;
      const { attachments } = readComposerDraft(key);
      const lying = attachments.filter(([url]) => url !== GOES_WITH_PAGE);
      stored.current = JSON.stringify(attachments);
      if (lying.length < attachments.length && tray.items.length === 0) {
        const gone = attachments.filter((each) => !lying.includes(each));
        const names = formatList(gone.map(([, entries]) => entryOf(entries, 'name') ?? ''));
        toast({
          title: translate(MESSAGES.missing),
          description: translate(MESSAGES.missingDescription, { names }),
          variant: 'destructive',
        });
        stored.current = JSON.stringify(lying);
        saveComposerDraft(key, { attachments: lying });
      }
      const kept = lying.map(([url, entries]): TrayItem => {
        const label = entryOf(entries, 'name') ?? attachmentLabelFromUrl(url, entryOf(entries, 'm') ?? '');
        return { kind: 'attachment', url, entries, label };
      });
      // Files that were added meanwhile follow them, and are stored by the effect below.
      tray.change((current) => [...kept.filter((item) => !current.some((each) => isSameFile(each, item))), ...current]);
    });
    return () => {
      isGone = true;
    };
  }, [key, tray]);
  useEffect(() => {
    const attachments = items.map((item) =>
      isStored(item) ? ([item.url, item.entries] as const) : ([GOES_WITH_PAGE, [['name', item.label]]] as const),
    );
    const text = JSON.stringify(attachments);
    if (stored.current === undefined || stored.current === text) return;
    stored.current = text;
    saveComposerDraft(key, { attachments });
  }, [items, key]);
}

const isSameFile = (one: TrayItem, other: TrayItem): boolean =>
  one.kind === 'attachment' && other.kind === 'attachment' && one.url === other.url;
