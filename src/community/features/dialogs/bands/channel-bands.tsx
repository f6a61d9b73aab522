import { useEffect } from 'react';
import type { ChannelId } from '#src/core/contracts/ids.ts';
import { appendTo } from '#src/chat/timeline/fold/append-to.ts';
import type { AroundMessages } from '#src/community/view/channel/channel-tools.ts';
import { useChannelTools } from '#src/community/view/channel/channel-tools.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { channelMessageKey } from '../../shared-place.ts';
import { messageChannelId } from '../../topics/topic-moves.ts';
import type { DialogMessageRef } from '../dialog-entries.ts';
import type { FoldedDialog } from '../fold-dialogs.ts';
import { useDialogLinks } from '../use-dialog-links.ts';
import { useKnownDialogs } from '../use-dialogs.ts';
import { assignDialogBands } from './assign-dialog-bands.ts';
import { type BandAction, DialogBand } from './dialog-band.tsx';
import { type BandChoices, useBandChoices } from './use-band-choices.ts';

/** Provides the open channel with the dialogs of its messages. */
export function ChannelBands(): null {
  const { channels, community } = useCommunityPage();
  const { dialogs } = useKnownDialogs(community, channels);
  const { choices, toggle } = useBandChoices();
  const { copyLink, openAt } = useDialogLinks();
  const [, setTools] = useChannelTools() ?? [];
  const act = (action: Exclude<BandAction, 'loadOlder'>, dialogId: string) => {
    if (action === 'open') openAt(dialogId);
    else if (action === 'copyLink') void copyLink(dialogId);
    else toggle(action === 'plain' ? 'plain' : 'collapsed', dialogId);
  };
  const aroundMessages = bandsAround(dialogs, choices, act);
  useEffect(() => {
    setTools?.((tools) => ({ ...tools, aroundMessages }));
    return () => setTools?.((tools) => ({ ...tools, aroundMessages: undefined }));
  }, [setTools, aroundMessages]);
  return null;
}

const NONE: readonly FoldedDialog[] = [];
const messageKeys = new WeakMap<readonly DialogMessageRef[], readonly string[]>();

/** Cached, because these lists stay the same while others of thousands of dialogs change. */
function keysOf(refs: readonly DialogMessageRef[]): readonly string[] {
  const known = messageKeys.get(refs) ?? refs.map(({ id, source }) => channelMessageKey(source, id));
  messageKeys.set(refs, known);
  return known;
}

function bandsAround(
  dialogs: readonly FoldedDialog[],
  { collapsed, plain }: BandChoices,
  act: (action: Exclude<BandAction, 'loadOlder'>, dialogId: string) => void,
): AroundMessages | undefined {
  if (dialogs.length === 0) return undefined;
  const byMessage = new Map<string, FoldedDialog[]>();
  for (const dialog of dialogs) {
    for (const key of new Set([...keysOf(dialog.messages), ...keysOf(dialog.anchors)])) {
      appendTo(byMessage, key, dialog);
    }
  }
  return (messages, { dividerId, hasOlder, loadOlder }) => {
    const rows = messages.map((message) => ({
      key: channelMessageKey(messageChannelId(message) ?? ('' as ChannelId), message.id),
      id: message.id,
      at: message.created_at,
    }));
    const places = assignDialogBands(rows, (key) => byMessage.get(key) ?? NONE, { dividerId, hasOlder });
    if (places.size === 0) return undefined;
    return ({ id }) => {
      const place = places.get(id);
      if (!place) return undefined;
      const { band, isBreak, lanes } = place;
      // In an element of its own, the row would be mounted again when the dialogs have loaded, and lose a tap.
      if (!band && lanes.length === 0) return { beginsGroup: isBreak, draw: (row) => row };
      const isCollapsed = band !== undefined && collapsed.has(band.dialogId);
      return {
        beginsGroup: isBreak || isCollapsed || (band !== undefined && band.header !== 'none'),
        draw: (row) => (
          <DialogBand
            place={place}
            messageId={id}
            isCollapsed={isCollapsed}
            isPlain={band !== undefined && plain.has(band.dialogId)}
            onAction={(action, dialogId) => (action === 'loadOlder' ? void loadOlder?.() : act(action, dialogId))}
          >
            {row}
          </DialogBand>
        ),
      };
    };
  };
}
