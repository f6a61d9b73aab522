import { REQUESTS_TAG } from '../presenter/judge-candidate.ts';
import type { NotificationContent } from '../text/notification-text.ts';
import { keepLines, MAX_LINES, readLines, type RoomLine } from '../text/room-lines.ts';
import type { NotificationData, NotifierScope } from './types.ts';

const NO_ROOM = 'sarvik';

/** What one notification says: all of it, or a line among those of its room. */
export interface Words {
  readonly content: NotificationContent;
  readonly line?: RoomLine;
}

export interface NotifyingRoom {
  readonly roomKey: string;
  readonly tag: string;
  readonly url: string;
  /** When the message was written. */
  readonly ms: number;
}

/** A room has one notification, which lists its last messages. */
export async function showInRoom(
  { registration }: Pick<NotifierScope, 'registration'>,
  { ms, roomKey, tag: givenTag, url }: NotifyingRoom,
  { content, line }: Words,
  silent: boolean,
): Promise<void> {
  const tag = givenTag || NO_ROOM;
  const [shown] = await registration.getNotifications({ tag });
  const data = shown?.data as Partial<NotificationData> | null | undefined;
  const kept = keepLines(line ? [...readLines(data ?? undefined), line].slice(-MAX_LINES) : []);
  const { title, ...options } = content;
  await registration.showNotification(title, {
    ...options,
    ...(line && { body: kept.lines.join('\n') }),
    silent,
    tag,
    // Without this a second message would come in silence, as it should when strangers write one after another.
    renotify: tag !== REQUESTS_TAG,
    data: { url, ...kept, roomKey, newestMs: Math.max(ms, data?.newestMs ?? 0) } satisfies NotificationData,
  } as NotificationOptions);
}
