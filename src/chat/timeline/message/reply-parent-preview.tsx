'use no memo';

import { useAuthor } from '#src/core/profiles/use-author.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { useIsMediaHeld, useIsMediaRevealed, useMediaHostHold } from '#src/media/hold/media-hold.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { firstImageOf } from './first-image.ts';
import { MissingParentLine, ReplyContextLine, ReplyPreviewText, ReplyThumbnail } from './reply-line.tsx';

export interface ReplyParentPreviewProps {
  readonly parentId: string;
  /** Absent while the message that is answered isn't loaded. */
  readonly parent?: TimelineMessage | undefined;
  readonly onJump: (id: string) => void;
}

/** The line above a reply that shows what it answers. */
export function ReplyParentPreview({ onJump, parent, parentId }: ReplyParentPreviewProps) {
  const jump = () => onJump(parentId);
  return parent ? <ParentLine parent={parent} onClick={jump} /> : <MissingParentLine onClick={jump} />;
}

interface ParentLineProps {
  readonly parent: TimelineMessage;
  readonly onClick: () => void;
}

function ParentLine({ onClick, parent }: ParentLineProps) {
  const { content, id, pubkey, tags } = parent;
  const name = useDisplayName(pubkey, useAuthor(pubkey).data?.metadata);
  const isAuthorHeld = useIsMediaHeld(pubkey);
  const isRevealed = useIsMediaRevealed(id);
  const isHostHeld = useMediaHostHold(pubkey, id);
  const image = firstImageOf(parent);
  // What the sender names as further places of the picture may lie anywhere.
  const thumbnail =
    image && !isHostHeld(image.url)
      ? { ...image, fallbacks: image.fallbacks?.filter((url) => !isHostHeld(url)) }
      : undefined;
  return (
    <ReplyContextLine
      name={name}
      pubkey={pubkey}
      thumbnail={thumbnail && <ReplyThumbnail image={thumbnail} />}
      preview={
        <ReplyPreviewText
          content={content}
          tags={isAuthorHeld && !isRevealed ? [] : tags}
          hideMediaPlaceholder={thumbnail !== undefined}
        />
      }
      onClick={onClick}
    />
  );
}
