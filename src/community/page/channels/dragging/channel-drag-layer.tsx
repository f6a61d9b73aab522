import { useEffect, type RefObject } from 'react';
import { createPortal } from 'react-dom';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { ChannelGlyph } from '#src/chat/timeline/list/page/channel-glyph.tsx';
import { channelNameIn } from '#src/community/sync/channels/local-name.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { findRow } from './drop-targets.ts';
import type { ChannelDrag } from './use-channel-drag-and-drop.ts';

const MESSAGES = messageDescriptorMap({
  newCategory: { id: 'tavrinePage.newCategory', defaultMessage: 'New category' },
  dragToMove: { id: 'tavrinePage.channelRow.dragToMove', defaultMessage: 'Drag to move' },
});

export interface ChannelDragLayerProps {
  readonly columnRef: RefObject<HTMLElement | null>;
  readonly channels: readonly CommunityChannel[];
  readonly drag: ChannelDrag | undefined;
  readonly armed: ChannelId | undefined;
}

/**
 * Shows the dragged channel and its target position. The rest of the list doesn't move. Render it at the end of the
 * list.
 */
export function ChannelDragLayer({ armed, channels, columnRef, drag }: ChannelDragLayerProps) {
  const { formatMessage } = useAppIntl();
  const dragToMove = formatMessage(MESSAGES.dragToMove);
  const dragged = drag?.channelId;
  const aimed = drag?.target?.category;
  useEffect(() => mark(findRow(columnRef.current, armed), 'armed', dragToMove), [armed, columnRef, dragToMove]);
  useEffect(() => mark(findRow(columnRef.current, dragged), 'dragged'), [dragged, columnRef]);
  useEffect(() => {
    const group = aimed && columnRef.current?.querySelector<HTMLElement>(`[data-category="${CSS.escape(aimed)}"]`);
    return mark(group || undefined, 'aimed');
  }, [aimed, columnRef]);
  const channel = channels.find(({ idHex }) => idHex === dragged);
  return (
    <>
      <div data-new-category="" data-aimed={drag?.target?.newCategory ? '' : undefined}>
        {formatMessage(MESSAGES.newCategory)}
      </div>
      {drag && channel && createPortal(<Moving drag={drag} channel={channel} />, document.body)}
    </>
  );
}

function Moving({ channel, drag }: { readonly channel: CommunityChannel; readonly drag: ChannelDrag }) {
  const { locale } = useAppIntl();
  const { columnX, pointerY, target } = drag;
  return (
    <div aria-hidden className="pointer-events-none fixed inset-0 z-50 overflow-hidden">
      {target?.edge && (
        <div
          className="absolute h-0.5 -translate-y-px rounded-full bg-primary"
          style={{ left: columnX.left + 8, width: columnX.width - 16, top: target.y }}
        />
      )}
      <div className="lift absolute" style={{ left: columnX.left + 12, top: pointerY }}>
        <div className="frame cut-sm flex h-8 max-w-48 -translate-y-1/2 -rotate-2 items-center gap-2 bg-popover px-2">
          <ChannelGlyph isPrivate={channel.isPrivate} view={channel.view} />
          <span className="truncate">{channelNameIn(channel, locale)}</span>
        </div>
      </div>
    </div>
  );
}

function mark(element: HTMLElement | null | undefined, name: string, value = '') {
  if (!element) return undefined;
  element.dataset[name] = value;
  return () => {
    delete element.dataset[name];
  };
}
