import { useEffect, useEffectEvent } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { stripTrackingParams } from '#src/core/urls/tracking-params.ts';
import { subscribePendingShare, takePendingShare } from '#src/shell/launch/pending-share.ts';
import { draftReady } from '../draft/composer-drafts.ts';
import { removeUrlsFromText } from '../forwarded-media.ts';
import { attachmentOfTag } from './attachment-entries.ts';
import type { Attachments } from './use-attachments.tsx';

export interface SharedContentOptions {
  /** The route by which this conversation is chosen when sharing. */
  readonly shareRoute?: string | undefined;
  /** Inserts the text into the message. The tags may be needed with it. */
  readonly onShared: (text: string, tags: readonly string[][]) => void;
}

/** Adds content that was shared or forwarded to this conversation to its next message. */
export function useSharedContent(
  { onShared, shareRoute }: SharedContentOptions,
  composerKey: string,
  { addSent, enqueue }: Pick<Attachments, 'addSent' | 'enqueue'>,
): void {
  const withoutTracking = useSetting('stripTrackingParams');
  const take = useEffectEvent(() => {
    const content = shareRoute && takePendingShare(shareRoute);
    if (!content) return;
    const { files, tags = [] } = content;
    const sent = tags.flatMap((tag) => attachmentOfTag(tag) ?? []);
    const urls = sent.map(({ url }) => url);
    const text = urls.length > 0 ? removeUrlsFromText(content.text, urls) : content.text;
    addSent(sent);
    enqueue(files);
    onShared(withoutTracking ? stripTrackingParams(text) : text, tags);
  });
  useEffect(() => {
    if (!shareRoute) return undefined;
    let isGone = false;
    let stop = () => {};
    // The draft is loaded first; shared content is added below it.
    void draftReady(composerKey).then(() => {
      if (isGone) return;
      take();
      stop = subscribePendingShare(() => take());
    });
    return () => {
      isGone = true;
      stop();
    };
  }, [composerKey, shareRoute]);
}
