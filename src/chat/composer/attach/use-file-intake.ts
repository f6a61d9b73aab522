import { useEffect, useEffectEvent, useState, type RefObject } from 'react';
import { useMediaPolicy } from '#src/core/media/use-media-policy.ts';
import { droppedImageFile, droppedImageUrl } from './dropped-image.ts';
import type { UploadSource } from './types.ts';

const EDITABLE = 'input, textarea, select, [contenteditable]:not([contenteditable=false])';

/** The mounted composers, most recently used last. The last one receives files that are pasted outside text fields. */
const composers: Element[] = [];

/** Accepts files that are dropped on the composer or pasted. Returns whether a drag is over it. */
export function useFileIntake(
  area: RefObject<HTMLElement | null>,
  enqueue: (sources: Iterable<UploadSource>) => void,
  onPicked: () => void,
): boolean {
  const policy = useMediaPolicy();
  const [isDragged, setDragged] = useState(false);

  const onDrop = useEffectEvent((event: DragEvent) => {
    setDragged(false);
    const { dataTransfer: data } = event;
    if (!data || event.defaultPrevented) return;
    const files = [...data.files];
    const url = files.length > 0 ? undefined : droppedImageUrl(data);
    if (files.length === 0 && !url) return;
    event.preventDefault();
    enqueue(url ? [droppedImageFile(url, policy)] : files);
  });
  const onPaste = useEffectEvent((event: ClipboardEvent) => {
    const target = event.target instanceof Element ? event.target : undefined;
    const isHere = Boolean(target && area.current?.contains(target));
    const isForAll = !target?.closest(EDITABLE) && composers.at(-1) === area.current;
    if (event.defaultPrevented || !(isHere || isForAll)) return;
    const files = [...(event.clipboardData?.files ?? [])].filter(({ type }) => isHere || type.startsWith('image/'));
    if (files.length === 0) return;
    event.preventDefault();
    enqueue(files);
    if (!isHere) onPicked();
  });
  useEffect(() => {
    const element = area.current;
    if (!element) return undefined;
    const stop = new AbortController();
    const { signal } = stop;
    const onDrag = (event: DragEvent) => {
      if (!event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'copy';
      setDragged(true);
    };
    const onLeave = ({ relatedTarget }: DragEvent) => {
      if (!element.contains(relatedTarget as Node | null)) setDragged(false);
    };
    // By default, the browser would open a file that misses the composer and leave the app, losing all attachments.
    const onMissed = (event: DragEvent) => {
      if (event.defaultPrevented || !event.dataTransfer?.types.includes('Files')) return;
      event.preventDefault();
      event.dataTransfer.dropEffect = 'none';
    };
    const leave = () => composers.splice(composers.indexOf(element), 1);
    const claim = () => {
      leave();
      composers.push(element);
    };
    composers.unshift(element);
    element.addEventListener('dragenter', onDrag, { signal });
    element.addEventListener('dragover', onDrag, { signal });
    element.addEventListener('dragleave', onLeave, { signal });
    element.addEventListener('drop', onDrop, { signal });
    element.addEventListener('focusin', claim, { signal });
    element.addEventListener('pointerdown', claim, { signal });
    document.addEventListener('paste', onPaste, { signal });
    document.addEventListener('dragover', onMissed, { signal });
    document.addEventListener('drop', onMissed, { signal });
    return () => {
      stop.abort();
      leave();
    };
  }, [area]);
  return isDragged;
}
