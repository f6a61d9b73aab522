'use no memo';

import { useContext } from 'react';
import { MuteListContext } from '#src/core/profiles/mute-list-context.ts';
import { useAuthor } from '#src/core/profiles/use-author.ts';
import { useDisplayName } from '#src/shell/ui/people/display-name.ts';
import { useIsMediaHeld, useIsMediaRevealed, useMediaHostHold } from '#src/media/hold/media-hold.ts';
import { expirationOf } from '#src/chat/timeline/fold/disappearing/expiration.ts';
import type { TimelineMessage } from '#src/chat/timeline/fold/types.ts';
import { EXPIRES_AT } from '../dom-attributes.ts';
import { useMessagesToShow } from '../list/hidden/use-messages-to-show.ts';
import { firstImageOf } from './first-image.ts';
import {
  HiddenParentLine,
  MissingParentLine,
  ReplyContextLine,
  ReplyPreviewText,
  ReplyThumbnail,
} from './reply-line.tsx';

export interface ReplyParentPreviewProps {
  readonly parentId: string;
  /** Undefined while the answered message isn't loaded. */
  readonly parent?: TimelineMessage | undefined;
  /** The author of the answered message, according to the reply. */
  readonly author?: string | undefined;
  readonly onJump: (id: string) => void;
}

/** The line above a reply that shows the answered message. */
export function ReplyParentPreview({ author, onJump, parent, parentId }: ReplyParentPreviewProps) {
  const { mutedPubkeys } = useContext(MuteListContext);
  const isShown = useMessagesToShow(parent ? [parent] : NOTHING).length === (parent ? 1 : 0);
  if (!isShown || mutedPubkeys.has(parent?.pubkey ?? author ?? '')) return <HiddenParentLine />;
  const jump = () => onJump(parentId);
  return parent ? <ParentLine parent={parent} onClick={jump} /> : <MissingParentLine onClick={jump} />;
}

const NOTHING: readonly TimelineMessage[] = [];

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
  // The sender can name fallback URLs on any host.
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
        <span {...{ [EXPIRES_AT]: expirationOf(tags) }}>
          <ReplyPreviewText
            content={content}
            tags={isAuthorHeld && !isRevealed ? [] : tags}
            hideMediaPlaceholder={thumbnail !== undefined}
          />
        </span>
      }
      onClick={onClick}
    />
  );
}
