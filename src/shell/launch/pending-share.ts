// Content that is shared with the app or forwarded within it, until a conversation's composer takes it. Nothing is sent
// without the user's action.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { dropSharedFiles } from './share-inbox.ts';

export interface SharedContent {
  readonly text: string;
  readonly files: readonly File[];
  /** For a forwarded message: its media with their keys, and its custom emoji. */
  readonly tags?: readonly string[][];
  /** Identifies the files that the service worker has stored. */
  readonly inboxId?: string;
}

interface PendingShare {
  readonly content: SharedContent;
  /** The path of the conversation, once one is chosen. */
  readonly route: string | undefined;
}

let pending: PendingShare | undefined;
const changes = new Listeners();

function change(next: PendingShare | undefined): void {
  pending = next;
  changes.notify();
}

export const subscribePendingShare = (listener: () => void): Release => changes.subscribe(listener);

/** Replaces any previous content. */
export const setPendingShare = (content: SharedContent, route?: string): void => change({ content, route });

/** Content for which no conversation has been chosen yet. */
export const unroutedShare = (): SharedContent | undefined => (pending?.route ? undefined : pending?.content);

/** Hands the content over to the composer of this conversation. */
export function takePendingShare(route: string): SharedContent | undefined {
  return pending?.route === route ? drop() : undefined;
}

export const clearPendingShare = (): void => void drop();

function drop(): SharedContent | undefined {
  const content = pending?.content;
  change(undefined);
  if (content?.inboxId) dropSharedFiles(content.inboxId).catch(() => {}); // They are deleted with the next ones.
  return content;
}

interface SharedTexts {
  readonly title?: string | null | undefined;
  readonly text?: string | null | undefined;
  readonly url?: string | null | undefined;
}

/** Many apps already include the title or URL in the text. */
export const joinSharedTexts = ({ text, title, url }: SharedTexts): string =>
  [!text?.includes(title ?? '') && title, text, !text?.includes(url ?? '') && url].filter(Boolean).join('\n');
