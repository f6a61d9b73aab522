import type { Rumor } from '#src/core/contracts/events.ts';
import { ChatContent } from '../content/chat-content.tsx';

interface AttachedMediaProps {
  readonly event: Rumor;
  /** One "imeta" tag for each file. */
  readonly tags: string[][];
}

/** A kind whose attachments the text of a message shows. */
const NOTE_KIND = 1;

/** In a tag of a picture whose size nobody tells: its place is there before it is, and the card around it stands still. */
export const UNKNOWN_SIZE = 'dim 320x240';

/** Files of an event. They open, wait and fail like those of any message. */
export const AttachedMedia = ({ event, tags }: AttachedMediaProps) => (
  <ChatContent event={{ ...event, kind: NOTE_KIND, content: '', tags }} disableNoteEmbeds />
);
