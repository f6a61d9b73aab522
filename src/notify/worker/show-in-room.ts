import { REQUESTS_TAG } from '../presenter/judge-candidate.ts';
import type { NotificationContent } from '../text/notification-text.ts';
import { keepLines, MAX_LINES, readLines, type RoomLine } from '../text/room-lines.ts';
import type { NotificationData, NotifierScope } from './types.ts';

const NO_ROOM = 'sarvik';

/** What a notification says: a text of its own, or a line among those of its room. */
export interface Words {
  readonly content: NotificationContent;
  readonly line?: RoomLine;
}

export interface NotifyingRoom {
  readonly roomKey: string;
  readonly tag: string;
  readonly url: string;
  /** Time of the message. */
  readonly ms: number;
}

/** Shows a message. Each room has one notification, which lists its last messages. */
export async function showInRoom(
  { registration }: Pick<NotifierScope, 'registration'>,
  { ms, roomKey, tag: givenTag, url }: NotifyingRoom,
  { content, line }: Words,
  silent: boolean,
): Promise<void> {
  const tag = givenTag || NO_ROOM;
  const [shown] = await registration.getNotifications({ tag });
  const data = shown?.data as Partial<NotificationData> | null | undefined;
  const lines = readLines(data ?? undefined);
  // A page may have shown the message just before it was reloaded, and not have told the worker.
  if (line && lines.some(({ mark }) => mark === line.mark)) return;
  const kept = keepLines(line ? [...lines, line].slice(-MAX_LINES) : []);
  const { title, ...options } = content;
  await registration.showNotification(title, {
    ...options,
    ...(line && { body: kept.lines.join('\n') }),
    silent,
    tag,
    // Alerts again when a room's notification is replaced. Message requests stay silent after the first one.
    renotify: tag !== REQUESTS_TAG,
    data: { url, ...kept, roomKey, newestMs: Math.max(ms, data?.newestMs ?? 0) } satisfies NotificationData,
  } as NotificationOptions);
}
