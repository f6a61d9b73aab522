import { useId, useLayoutEffect, useRef, useState } from 'react';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import type { ChangelogRelease } from '#src/shell/updates/changelog.ts';
import { cn } from '#src/shell/ui/cn.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { CategoryIcon } from './category-icon.tsx';

const MESSAGES = messageDescriptorMap({
  readMore: { id: 'changelogPage.readMore', defaultMessage: 'Read more' },
  showLess: { id: 'changelogPage.showLess', defaultMessage: 'Show less' },
});
/** In pixels. */
const COLLAPSED_HEIGHT = 240;

/** Long notes are collapsed. */
export function ReleaseNotes({ release: { sections, summary } }: { readonly release: ChangelogRelease }) {
  const { formatMessage } = useAppIntl();
  const id = useId();
  const list = useRef<HTMLUListElement>(null);
  const [isLong, setLong] = useState(false);
  const [isOpen, setOpen] = useState(false);
  useLayoutEffect(() => {
    const element = list.current;
    if (!element) return undefined;
    const measure = () => setLong(element.offsetHeight > COLLAPSED_HEIGHT);
    measure();
    const sizes = new ResizeObserver(measure);
    sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  const isFolded = isLong && !isOpen;
  return (
    <div>
      <div
        id={id}
        className={cn(isFolded && 'overflow-clip mask-[linear-gradient(#000_calc(100%-4rem),transparent)]')}
        style={{ maxHeight: isFolded ? COLLAPSED_HEIGHT : undefined }}
        // Expands the notes when an element in the hidden part gets the focus.
        onFocus={({ target }) => target.offsetTop + target.offsetHeight > COLLAPSED_HEIGHT && setOpen(true)}
      >
        <ul ref={list} className="relative grid gap-2">
          {summary && <li>{summary}</li>}
          {sections.flatMap(({ category, items }, section) =>
            items.map((item, at) => (
              <li key={`${section} ${at}`} className="flex gap-2.5 wrap-anywhere">
                <CategoryIcon category={category} isFirst={at === 0} />
                <span className="min-w-0">{item}</span>
              </li>
            )),
          )}
        </ul>
      </div>
      {isLong && (
        <Button
          variant="ghost"
          className="mt-2 w-full"
          aria-expanded={isOpen}
          aria-controls={id}
          onClick={() => setOpen(!isOpen)}
        >
          {formatMessage(isOpen ? MESSAGES.showLess : MESSAGES.readMore)}
        </Button>
      )}
    </div>
  );
}
