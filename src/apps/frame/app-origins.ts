// Mini-apps store things under origins of their own, where a logout can't reach. So the device notes these origins, and
// afterwards the first page of each empties its storage (`sandbox/sandbox-worker.js`).
import { createQueue } from '#src/core/create-queue.ts';
import { readLocal, writeLocal } from '#src/core/local-storage.ts';
import { APP_ORIGINS_KEY, OWED_APP_ORIGINS_KEY } from '#src/core/names/storage-keys.ts';
import { isTextList } from '#src/core/shapes.ts';
import { appOrigin } from './app-origin.ts';
import { notify, parseQuestion } from './rpc.ts';

const TIMEOUT_MS = 20_000;

/** `appId` is the first part of the host name. */
export function noteAppOrigin(appId: string): void {
  const known = idsAt(APP_ORIGINS_KEY);
  if (!known.includes(appId)) store(APP_ORIGINS_KEY, [...known, appId]);
}

/** From now on they are no longer used: the seed that names them goes with the account. */
export function oweAppOrigins(): void {
  store(OWED_APP_ORIGINS_KEY, [...new Set([...idsAt(OWED_APP_ORIGINS_KEY), ...idsAt(APP_ORIGINS_KEY)])]);
}

/** What can't be reached now stays owed. */
export async function emptyOwedOrigins(): Promise<void> {
  const inTurn = createQueue(4);
  const empty = async (appId: string) => {
    if (!(await isEmptied(appOrigin(appId)))) return;
    store(
      OWED_APP_ORIGINS_KEY,
      idsAt(OWED_APP_ORIGINS_KEY).filter((each) => each !== appId),
    );
  };
  await Promise.all(idsAt(OWED_APP_ORIGINS_KEY).map((appId) => inTurn(() => empty(appId))));
}

function isEmptied(origin: string): Promise<boolean> {
  const frame = document.createElement('iframe');
  frame.hidden = true;
  frame.src = `${origin}/`;
  return new Promise((resolve) => {
    const end = (isDone: boolean) => {
      clearTimeout(timer);
      window.removeEventListener('message', take);
      frame.remove();
      resolve(isDone);
    };
    const take = ({ data, source }: MessageEvent) => {
      if (!source || source !== frame.contentWindow) return;
      const method = parseQuestion(data)?.method;
      if (method === 'ready') notify((message) => frame.contentWindow?.postMessage(message, origin), 'erase', {});
      if (method === 'erased') end(true);
    };
    const timer = setTimeout(end, TIMEOUT_MS, false);
    window.addEventListener('message', take);
    document.body.append(frame);
  });
}

function idsAt(key: string): readonly string[] {
  try {
    const ids: unknown = JSON.parse(readLocal(key) ?? '[]');
    return isTextList(ids) ? ids : [];
  } catch {
    return [];
  }
}

const store = (key: string, ids: readonly string[]) => writeLocal(key, ids.length > 0 ? JSON.stringify(ids) : null);
