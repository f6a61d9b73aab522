// Sets the title of the browser tab: the current page, and the number of conversations with unread messages.
import { useEffect, useId } from 'react';
import { APP_NAME } from '#src/core/config/build-config.ts';

/** The titles of all open pages and overlays. The last one opened is on top. */
const titles = new Map<string, string>();
const unread = new Map<string, number>();

/** Sets the title for a page or an overlay. */
export function usePageTitle(title: string | undefined): void {
  const id = useId();
  useEffect(() => {
    if (title) titles.set(id, title);
    else titles.delete(id);
    draw();
  }, [id, title]);
  useEffect(
    () => () => {
      titles.delete(id);
      draw();
    },
    [id],
  );
}

interface UnreadTitleProps {
  /** Each kind is counted separately. */
  readonly kind: 'channels' | 'private messages';
  readonly count: number;
}

export function UnreadTitle({ count, kind }: UnreadTitleProps): null {
  useEffect(() => {
    unread.set(kind, count);
    draw();
    return () => {
      unread.delete(kind);
      draw();
    };
  }, [kind, count]);
  return null;
}

function draw(): void {
  const count = [...unread.values()].reduce((sum, each) => sum + each, 0);
  const place = [...titles.values()].at(-1);
  document.title = (count > 0 ? `(${count}) ` : '') + (place ? `${place} · ${APP_NAME}` : APP_NAME);
}
