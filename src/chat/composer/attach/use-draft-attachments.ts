import { useEffect, useRef, type Dispatch, type SetStateAction } from 'react';
import { draftReady, readComposerDraft, saveComposerDraft } from '../draft/composer-drafts.ts';
import { attachmentLabelFromUrl, entryOf } from './attachment-entries.ts';
import type { TrayItem } from './types.ts';

/**
 * Files that lie on the servers as they are come back with the text of a draft. The key of an encrypted one is never
 * stored, so it goes when its chat is left.
 */
export function useDraftAttachments(
  key: string,
  items: readonly TrayItem[],
  setItems: Dispatch<SetStateAction<readonly TrayItem[]>>,
): void {
  const stored = useRef<string>(undefined);
  useEffect(() => {
    let isGone = false;
    void draftReady(key).then(() => {
      if (isGone) return;
      const { attachments } = readComposerDraft(key);
      stored.current = JSON.stringify(attachments);
      const kept = attachments.map(([url, entries]): TrayItem => {
        const label = entryOf(entries, 'name') ?? attachmentLabelFromUrl(url, entryOf(entries, 'm') ?? '');
        return { kind: 'attachment', url, entries, label, icon: entryOf(entries, 'image') };
      });
      // What was added meanwhile comes after them, and is stored below.
      setItems((current) => [...kept.filter((item) => !current.some((each) => isSameFile(each, item))), ...current]);
    });
    return () => {
      isGone = true;
    };
  }, [key, setItems]);
  useEffect(() => {
    const attachments = items.flatMap((item) =>
      item.kind === 'attachment' && !item.encryption ? [[item.url, item.entries] as const] : [],
    );
    const text = JSON.stringify(attachments);
    if (stored.current === undefined || stored.current === text) return;
    stored.current = text;
    saveComposerDraft(key, { attachments });
  }, [items, key]);
}

const isSameFile = (one: TrayItem, other: TrayItem): boolean =>
  one.kind === 'attachment' && other.kind === 'attachment' && one.url === other.url;
