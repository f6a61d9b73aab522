import { useEffect, useImperativeHandle, type Ref, type RefObject } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';
import type { CommunityChannel } from '#src/community/protocol/types.ts';
import { inListOrder } from '#src/community/sync/channels/channel-categories.ts';
import { ChannelDragLayer } from './channel-drag-layer.tsx';
import { type Arrange, useArrangeChannels } from './use-arrange-channels.ts';
import { useChannelDragAndDrop } from './use-channel-drag-and-drop.ts';

/** The actions of a channel's menu that change its position. */
export interface ArrangingControls {
  /** Makes the next touch of the row drag it. */
  readonly arm: (channelId: ChannelId) => void;
  readonly step: (channelId: ChannelId, direction: -1 | 1) => void;
}

export interface ChannelArrangingProps {
  readonly columnRef: RefObject<HTMLElement | null>;
  readonly controls?: Ref<ArrangingControls>;
  /** In the displayed order. */
  readonly channels: readonly CommunityChannel[];
  readonly setArrange: (arrange: Arrange | undefined) => void;
}

/** Lets managers rearrange the channels in the list. */
export function ChannelArranging({ channels, columnRef, controls, setArrange }: ChannelArrangingProps) {
  const list = inListOrder(channels);
  const onDrop = useArrangeChannels(list, setArrange);
  const { arm, armed, drag, step } = useChannelDragAndDrop({
    columnRef,
    order: list.map(({ idHex }) => idHex),
    onDrop,
  });
  useImperativeHandle(controls, () => ({ arm, step }));
  useEffect(() => keepFocusInList(columnRef.current), [columnRef]);
  return <ChannelDragLayer {...{ armed, channels, columnRef, drag }} />;
}
