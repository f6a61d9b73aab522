import { memo, type ReactNode } from 'react';
import { lazyPart } from '#src/shell/ui/parts/lazy-part.tsx';
import { SeldomPart } from '#src/shell/ui/parts/seldom-part.tsx';
import { SCROLL_ANCHOR } from '../dom-attributes.ts';
import type { DrawnEntry, TimelineRenderItem } from '../entries/types.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { DateDivider, Line, NewDayDivider, NewMessagesDivider } from './dividers/dividers.tsx';

const KeyRotatedDivider = lazyPart(
  'page',
  async () => (await import('./dividers/key-rotated-divider.tsx')).KeyRotatedDivider,
);
const GapDivider = lazyPart('page', async () => (await import('./dividers/gap-divider.tsx')).GapDivider);
const FloodNotice = lazyPart('page', async () => (await import('./dividers/flood-notice.tsx')).FloodNotice);

/**
 * The returned element must carry the message's id as `data-event-id`. A continuation needs neither name nor avatar.
 */
export type RenderMessage = (message: TimelineMessage, continuation: boolean) => ReactNode;

interface RowDrawing {
  readonly renderMessage: RenderMessage;
  /**
   * Ids of unfolded messages. One of them is enough to keep its flood open, because a flood can lose or gain messages
   * at its ends.
   */
  readonly unfoldedIds: ReadonlySet<string>;
  readonly onToggleFlood: (ids: readonly string[], isOpen: boolean) => void;
}

export interface TimelineRowsProps extends RowDrawing {
  readonly items: readonly TimelineRenderItem[];
}

export function TimelineRows({ items, ...drawing }: TimelineRowsProps) {
  return items.map((item, index) => {
    const [above, below] = [items[index - 1], items[index + 1]];
    if (item.type === 'date' && below?.type === 'unread') return null; // the unread divider shows the day too
    if (item.type === 'flood') return <Flood key={item.key} flood={item} {...drawing} />;
    return (
      <Row key={item.key} id={item.key}>
        {item.type === 'unread' && above?.type === 'date' ? <NewDayDivider ts={above.ts} /> : drawItem(item, drawing)}
      </Row>
    );
  });
}

interface RowProps {
  /** The scroller finds the row by this id. */
  readonly id: string;
  readonly children: ReactNode;
}

const Row = ({ children, id }: RowProps) => (
  <div {...{ [SCROLL_ANCHOR]: id }} className="flow-root">
    {children}
  </div>
);

function drawItem(item: Exclude<TimelineRenderItem, FloodItem>, { renderMessage }: RowDrawing) {
  switch (item.type) {
    case 'message':
      return <Message message={item.msg} continuation={item.continuation} render={renderMessage} />;
    case 'entry':
      return <Entry draw={item.entry.draw} />;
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
    case 'gap':
      return (
        <SeldomPart place={<Line className="h-4" />}>
          <GapDivider />
        </SeldomPart>
      );
  }
}

type FloodItem = TimelineRenderItem & { readonly type: 'flood' };

/**
 * The unfolded messages are rows like all others, so the scroll position stays anchored while more of them arrive
 * above.
 */
function Flood({ flood, onToggleFlood, renderMessage, unfoldedIds }: RowDrawing & { readonly flood: FloodItem }) {
  const { authors, key, msgs, reason } = flood;
  const ids = msgs.map(({ id }) => id);
  const expanded = ids.some((id) => unfoldedIds.has(id));
  return (
    <>
      <Row id={key}>
        <SeldomPart place={<Line className="h-6 touch:h-11" />}>
          <FloodNotice
            count={msgs.length}
            authors={authors}
            reason={reason}
            expanded={expanded}
            onToggle={() => onToggleFlood(ids, !expanded)}
          />
        </SeldomPart>
      </Row>
      {expanded &&
        msgs.map((msg) => (
          <Row key={msg.renderKey ?? msg.id} id={msg.renderKey ?? msg.id}>
            <Message message={msg} continuation={false} render={renderMessage} />
          </Row>
        ))}
    </>
  );
}

interface MessageProps {
  readonly message: TimelineMessage;
  readonly continuation: boolean;
  readonly render: RenderMessage;
}

/** Renders again only if the message object, the continuation flag or the render function changes. */
const Message = memo(function Message({ message, continuation, render }: MessageProps) {
  return render(message, continuation);
});

const Entry = memo(function Entry({ draw }: Pick<DrawnEntry, 'draw'>) {
  return draw();
});
