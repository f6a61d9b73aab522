// What somebody shares with the program or forwards in it, on its way to a conversation. Its composer takes it, and nothing
// is sent before the person says so.
import type { Release } from '#src/core/contracts/release.ts';
import { Listeners } from '#src/core/listeners.ts';
import { dropSharedFiles } from './share-inbox.ts';

export interface SharedContent {
  readonly text: string;
  readonly files: readonly File[];
  /** Of a forwarded message: its media with their keys, and its custom emoji. */
  readonly tags?: readonly string[][];
  /** Where the service worker keeps the files. */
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

/** There is one at a time. */
export const setPendingShare = (content: SharedContent, route?: string): void => change({ content, route });

/** What still needs a conversation. */
export const unroutedShare = (): SharedContent | undefined => (pending?.route ? undefined : pending?.content);

/** For the composer of this conversation, which keeps it from now on. */
export function takePendingShare(route: string): SharedContent | undefined {
  return pending?.route === route ? drop() : undefined;
}

export const clearPendingShare = (): void => void drop();

function drop(): SharedContent | undefined {
  const content = pending?.content;
  change(undefined);
  if (content?.inboxId) dropSharedFiles(content.inboxId).catch(() => {}); // They go with the next ones.
  return content;
}

interface SharedTexts {
  readonly title?: string | null | undefined;
  readonly text?: string | null | undefined;
  readonly url?: string | null | undefined;
}

/** Many programs say the title or the address in the text already. */
export const joinSharedTexts = ({ text, title, url }: SharedTexts): string =>
  [!text?.includes(title ?? '') && title, text, !text?.includes(url ?? '') && url].filter(Boolean).join('\n');
