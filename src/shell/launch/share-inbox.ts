// Receives files that other apps share with the installed web app. The service worker stores them until a composer has
// taken them, because the page may reload meanwhile.
import { deviceMs } from '#src/core/clock.ts';
import { SHARE_INBOX_CACHE } from '#src/core/names/databases.ts';

/** The target of shares in the app's manifest. */
const SHARE_PAGE = '/share';
const INBOX = '/__share-inbox/';
const FIELDS = ['title', 'text', 'url'] as const;
/** Shares without a chosen conversation are deleted after this time. */
const KEPT_MS = 24 * 60 * 60_000;

/** `undefined` for requests that aren't shares. */
export function answerShare(request: Request): Promise<Response> | undefined {
  const { origin, pathname } = new URL(request.url);
  const isShare = request.method === 'POST' && origin === location.origin && pathname === SHARE_PAGE;
  return isShare ? takeIn(request) : undefined;
}

async function takeIn(request: Request): Promise<Response> {
  const form = await request.formData();
  const query = new URLSearchParams();
  const files = form.getAll('files').filter((entry) => entry instanceof File && (entry.size > 0 || entry.name !== ''));
  if (files.length > 0) {
    const id = crypto.randomUUID().replaceAll('-', '');
    await keepFiles(id, files as File[]);
    query.set('inbox', id);
  }
  for (const name of FIELDS) {
    const value = form.get(name);
    if (typeof value === 'string' && value) query.set(name, value);
  }
  return Response.redirect(new URL(`${SHARE_PAGE}?${query}`, location.origin).href, 303);
}

async function keepFiles(id: string, files: readonly File[]): Promise<void> {
  try {
    await dropWhere(() => false);
    const inbox = await caches.open(SHARE_INBOX_CACHE);
    for (const [index, file] of files.entries()) {
      const headers = {
        'X-File-Name': encodeURIComponent(file.name.toWellFormed?.() ?? file.name),
        'X-File-Type': file.type,
        'X-Shared-At': String(deviceMs()),
      };
      await inbox.put(`${INBOX}${id}/${index}`, new Response(file, { headers }));
    }
  } catch {
    // If the device is full, the page shows the text and those files that could be stored.
  }
}

/** Returns the files in the order in which they were shared, without deleting them. */
export async function readSharedFiles(id: string): Promise<File[]> {
  if (!/^[0-9a-f]{32}$/.test(id) || !(await caches.has(SHARE_INBOX_CACHE))) return [];
  const inbox = await caches.open(SHARE_INBOX_CACHE);
  const indexes = (await inbox.keys())
    .flatMap((request) => (idOf(request) === id ? [indexOf(request)] : []))
    .toSorted((one, other) => one - other);
  const files = await Promise.all(
    indexes.map(async (index) => {
      const response = await inbox.match(`${INBOX}${id}/${index}`);
      if (!response) return [];
      const name = decodeName(response.headers.get('X-File-Name')) || `shared-${index + 1}`;
      return [new File([await response.blob()], name, { type: response.headers.get('X-File-Type') ?? '' })];
    }),
  );
  return files.flat();
}

/** Call this when a composer has taken the files or they are no longer needed. */
export const dropSharedFiles = (id: string): Promise<void> => dropWhere((each) => each === id);

/** Also deletes everything that has expired. */
async function dropWhere(isDone: (id: string) => boolean): Promise<void> {
  if (!(await caches.has(SHARE_INBOX_CACHE))) return;
  const inbox = await caches.open(SHARE_INBOX_CACHE);
  for (const request of await inbox.keys()) {
    const sharedMs = Number((await inbox.match(request))?.headers.get('X-Shared-At'));
    if (isDone(idOf(request)) || deviceMs() - sharedMs > KEPT_MS) await inbox.delete(request);
  }
}

const partsOf = ({ url }: Request): string[] => new URL(url).pathname.slice(INBOX.length).split('/');
const idOf = (request: Request): string => partsOf(request)[0] ?? '';
const indexOf = (request: Request): number => Number(partsOf(request)[1]);

function decodeName(header: string | null): string {
  try {
    return decodeURIComponent(header ?? '');
  } catch {
    return '';
  }
}
