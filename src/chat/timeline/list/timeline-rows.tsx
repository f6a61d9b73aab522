import { memo, type ReactNode } from 'react';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { SCROLL_ANCHOR } from '../dom-attributes.ts';
import type { GitEntry, TimelineMessage, TimelineRenderItem, TimerEntry } from '#src/chat/timeline/fold/types.ts';
import { DateDivider, Line, NewDayDivider, NewMessagesDivider } from './dividers/dividers.tsx';

const KeyRotatedDivider = lazyPart(
  'page',
  async () => (await import('./dividers/key-rotated-divider.tsx')).KeyRotatedDivider,
);
const FloodNotice = lazyPart('page', async () => (await import('./dividers/flood-notice.tsx')).FloodNotice);

/** The element must carry the message's id as `data-event-id`. A continuation needs no name and no picture. */
export type RenderMessage = (message: TimelineMessage, continuation: boolean) => ReactNode;
/** `related` is the run of entries that this one stands for. */
export type RenderEntry = (entry: TimerEntry | GitEntry, related?: readonly GitEntry[]) => ReactNode;

interface RowDrawing {
  readonly renderMessage: RenderMessage;
  readonly renderEntry?: RenderEntry | undefined;
  /** Keys of the floods that are unfolded. */
  readonly openFloods: ReadonlySet<string>;
  readonly onToggleFlood: (key: string) => void;
}

export interface TimelineRowsProps extends RowDrawing {
  readonly items: readonly TimelineRenderItem[];
}

export function TimelineRows({ items, ...drawing }: TimelineRowsProps) {
  return items.map((item, index) => {
    const [above, below] = [items[index - 1], items[index + 1]];
    if (item.type === 'date' && below?.type === 'unread') return null; // that one shows the day too
    return (
      <div key={item.key} {...{ [SCROLL_ANCHOR]: item.key }} className="flow-root">
        {item.type === 'unread' && above?.type === 'date' ? <NewDayDivider ts={above.ts} /> : drawItem(item, drawing)}
      </div>
    );
  });
}

function drawItem(item: TimelineRenderItem, { renderMessage, renderEntry, openFloods, onToggleFlood }: RowDrawing) {
  switch (item.type) {
    case 'message':
      return <Message message={item.msg} continuation={item.continuation} render={renderMessage} />;
    case 'entry':
      return renderEntry?.(item.entry, item.related);
    case 'date':
      return <DateDivider ts={item.ts} />;
    case 'unread':
      return <NewMessagesDivider />;
    case 'rotation':
      return (
        <SeldomPart place={<Line className="h-4" />}>
          <KeyRotatedDivider />
        </SeldomPart>
      );
    case 'flood': {
      const { key, msgs, authors, reason } = item;
      const expanded = openFloods.has(key);
      return (
        <>
          <SeldomPart place={<Line className="h-6 touch:h-11" />}>
            <FloodNotice
              count={msgs.length}
              authors={authors}
              reason={reason}
              expanded={expanded}
              onToggle={() => onToggleFlood(key)}
            />
          </SeldomPart>
          {expanded &&
            msgs.map((msg) => (
              <Message key={msg.renderKey ?? msg.id} message={msg} continuation={false} render={renderMessage} />
            ))}
        </>
      );
    }
  }
}

interface MessageProps {
  readonly message: TimelineMessage;
  readonly continuation: boolean;
  readonly render: RenderMessage;
}

/** Draws again only for another message object, another place in its group or another way to draw. */
const Message = memo(function Message({ message, continuation, render }: MessageProps) {
  return render(message, continuation);
});
