import type { Rumor } from '#src/core/contracts/events.ts';
import { ChatContent } from '../content/chat-content.tsx';

interface AttachedMediaProps {
  readonly event: Rumor;
  /** One `imeta` tag per file. */
  readonly tags: string[][];
}

/** A kind of event whose attachments are shown with its text. */
const NOTE_KIND = 1;

/** Added to the tag of an image of unknown size, so that space is reserved and the card doesn't move. */
export const UNKNOWN_SIZE = 'dim 320x240';

/** The files of an event, shown like attachments of a message. */
export const AttachedMedia = ({ event, tags }: AttachedMediaProps) => (
  <ChatContent event={{ ...event, kind: NOTE_KIND, content: '', tags }} disableNoteEmbeds />
);
