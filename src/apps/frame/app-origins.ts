// Mini-apps store data under their own origins, which a logout can't access. So the device records these origins, and
// after a logout opens each one in a hidden frame, whose page clears the storage (`sandbox/sandbox-worker.js`).
import { createQueue } from '#src/core/create-queue.ts';
import { localKeys, readLocal, writeLocal } from '#src/core/local-storage.ts';
import { APP_ORIGINS_PREFIX, OWED_APP_ORIGINS_KEY } from '#src/core/names/storage-keys.ts';
import { isTextList } from '#src/core/shapes.ts';
import { appOrigin } from './app-origin.ts';
import { notify, parseQuestion } from './rpc.ts';

const TIMEOUT_MS = 20_000;

/** `appId` is the first part of the host name. */
export function noteAppOrigin(appId: string, pubkey = ''): void {
  const key = `${APP_ORIGINS_PREFIX}${pubkey}`;
  const known = idsAt(key);
  if (!known.includes(appId)) store(key, [...known, appId]);
}

/** Marks the origins of an account that logs out, or of all accounts, as still to be cleared. */
export function oweAppOrigins(pubkey = ''): void {
  const left = localKeys(`${APP_ORIGINS_PREFIX}${pubkey}`).flatMap(idsAt);
  store(OWED_APP_ORIGINS_KEY, [...new Set([...idsAt(OWED_APP_ORIGINS_KEY), ...left])]);
}

/** Clears the storage of the marked origins. Those that can't be reached now stay marked. */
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
