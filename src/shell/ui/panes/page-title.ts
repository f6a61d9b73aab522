// What the browser's tab says: where the person is, and in how many places something is unread.
import { useEffect, useId } from 'react';
import { APP_NAME } from '#src/core/config/build-config.ts';

/** Of all that is open. What has opened last lies over the others. */
const titles = new Map<string, string>();
const unread = new Map<string, number>();

/** For whatever is a page of its own, or lies over one. */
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
  /** Each has a number of its own. */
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
