import { SkipBack, SkipForward, Video } from 'lucide-react';
import { useState } from 'react';
import { reasonOf } from '#src/core/reason-of.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { keepFocusInList } from '#src/shell/ui/focus/keep-focus-in-list.ts';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { DeferredRow } from '#src/shell/ui/parts/deferred-row.tsx';
import type { MiniAppSync } from '../types.ts';
import { AddVideo } from './add-video.tsx';
import {
  addItem,
  endItem,
  moveItem,
  playItem,
  removeItem,
  skipBy,
  steerItem,
  type WatchChange,
} from './change-queue.ts';
import { WatchStage } from './players/watch-stage.tsx';
import { useWatchState } from './use-watch-state.ts';
import { classifyWatchLink, LINK_FAULTS } from './watch-links.ts';
import { WatchQueueRow } from './watch-queue-row.tsx';

const MESSAGES = messageDescriptorMap({
  empty: { id: 'watchalong.empty', defaultMessage: 'Paste a link above to start the queue.' },
  previous: { id: 'watchalong.previous', defaultMessage: 'Previous' },
  upNext: { id: 'watchalong.upNext', defaultMessage: 'Up next · {count}' },
});

/** Each row loads its title, so the rest of a long queue is rendered later. */
const DRAWN_AT_ONCE = 10;
const ROW_PX = 48;

interface WatchAlongPlayerProps {
  readonly sync: MiniAppSync;
}

/** A video that all participants of a conversation watch in sync. */
export function WatchAlongPlayer({ sync }: WatchAlongPlayerProps) {
  const { formatMessage } = useAppIntl();
  const addedBy = useCurrentUser().user?.pubkey;
  const { change, state } = useWatchState(sync);
  const [fault, setFault] = useState<string>();
  const { current, queue } = state;
  const item = queue[current];

  const act = (next: WatchChange): boolean => {
    try {
      change(next);
      setFault(undefined);
      return true;
    } catch (error) {
      setFault(reasonOf(error));
      return false;
    }
  };
  const add = (text: string): boolean => {
    const link = classifyWatchLink(text);
    if (link.kind === 'invalid') {
      setFault(formatMessage(LINK_FAULTS[link.fault]));
      return false;
    }
    const { kind: _, ...address } = link;
    return act(addItem({ id: crypto.randomUUID().slice(0, 8), ...address, ...(addedBy && { addedBy }) }));
  };
  return (
    <div className="grid gap-3 p-3">
      <AddVideo fault={fault} onAdd={add} onEdit={() => setFault(undefined)} />
      {item ? (
        <WatchStage
          key={[item.id, item.videoId, item.playlistId, item.url].join()}
          item={item}
          state={state}
          onPlayback={(playback) => act(steerItem(item.id, playback))}
          onEnded={(time) => act(endItem(item.id, time))}
        />
      ) : (
        <p className="grid justify-items-center gap-2 py-8 text-center text-muted-foreground">
          <Video aria-hidden />
          {formatMessage(MESSAGES.empty)}
        </p>
      )}
      {queue.length > 0 && (
        <section className="grid gap-1">
          <div className="flex items-center gap-1">
            <h3 className="caps me-auto">{formatMessage(MESSAGES.upNext, { count: queue.length })}</h3>
            <IconButton
              label={formatMessage(MESSAGES.previous)}
              aria-disabled={current <= 0}
              onClick={() => act(skipBy(-1))}
            >
              <SkipBack className="rtl:-scale-x-100" />
            </IconButton>
            <IconButton
              label={formatMessage(COMMON_MESSAGES.next)}
              aria-disabled={!item || current === queue.length - 1}
              onClick={() => act(skipBy(1))}
            >
              <SkipForward className="rtl:-scale-x-100" />
            </IconButton>
          </div>
          <ul ref={keepFocusInList} className="max-h-56 overflow-y-auto">
            {queue.map((each, index) => (
              <li key={each.id}>
                <DeferredRow active={index >= DRAWN_AT_ONCE} minHeight={ROW_PX}>
                  <WatchQueueRow
                    item={each}
                    isCurrent={index === current}
                    canUp={index > 0}
                    canDown={index < queue.length - 1}
                    onPlay={() => act(playItem(index))}
                    onUp={() => act(moveItem(index, -1))}
                    onDown={() => act(moveItem(index, 1))}
                    onRemove={() => act(removeItem(index))}
                  />
                </DeferredRow>
              </li>
            ))}
          </ul>
        </section>
      )}
    </div>
  );
}
