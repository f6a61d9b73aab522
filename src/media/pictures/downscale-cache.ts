// Small copies of large pictures, shared by all that show the same picture at the same size.
import type { Release } from '#src/core/contracts/release.ts';
import { registerExitReset } from '#src/core/exit-resets.ts';
import { downscaleImage, forgetClosedHosts, type CopyRequest, type SmallCopy } from './downscale-image.ts';

/** On the image element of a copy: the picture's own address. */
export const COPY_OF = 'data-copy-of';

const MAX_ENTRIES = 400;
const MAX_IDLE_BYTES = 64 * 2 ** 20;

/** Null while the copy is made, nothing when the picture itself is to be shown. */
export type CopyState = SmallCopy | null | undefined;

interface Entry {
  copy: CopyState;
  readonly users: Set<() => void>;
}

/** Least recently used first. */
const entries = new Map<string, Entry>();
/** Pictures as the page showed them when it was left, by their addresses. */
const firstLooks = new Map<string, string>();

export const peekCopy = (request: CopyRequest): CopyState => {
  const entry = entries.get(keyOf(request));
  return entry ? entry.copy : null;
};

/** What to show of a picture until its copy is there. */
export const peekFirstLook = (url: string): string | undefined => firstLooks.get(url);

export function keepFirstLooks(lastScreen: ParentNode): void {
  registerExitReset('small pictures', clearDownscaleCache);
  for (const image of lastScreen.querySelectorAll('img')) {
    const src = image.getAttribute('src');
    if (src) firstLooks.set(image.getAttribute(COPY_OF) ?? src, src);
  }
}

/** Keeps a copy for as long as somebody shows it, and calls when it is there. */
export function holdCopy(request: CopyRequest, onReady: () => void): Release {
  const entry = touch(request);
  const own = () => onReady();
  entry.users.add(own);
  return () => {
    entry.users.delete(own);
    evict();
  };
}

export function clearDownscaleCache(): void {
  for (const entry of entries.values()) release(entry.copy);
  entries.clear();
  firstLooks.clear();
  forgetClosedHosts();
}

const keyOf = ({ url, size, still }: CopyRequest): string => `${still ? 's' : 'a'}${size}|${url}`;

function touch(request: CopyRequest): Entry {
  const key = keyOf(request);
  const known = entries.get(key);
  entries.delete(key);
  const entry = known ?? { copy: null, users: new Set() };
  entries.set(key, entry);
  if (!known) void make(request, key, entry);
  return entry;
}

async function make(request: CopyRequest, key: string, entry: Entry): Promise<void> {
  registerExitReset('small pictures', clearDownscaleCache);
  const copy = await downscaleImage(request);
  if (entries.get(key) !== entry) return release(copy);
  entry.copy = copy;
  for (const tell of entry.users) tell();
  evict();
}

function evict(): void {
  let idleBytes = 0;
  for (const { copy, users } of entries.values()) if (users.size === 0) idleBytes += bytesOf(copy);
  for (const [key, { copy, users }] of entries) {
    if (entries.size <= MAX_ENTRIES && idleBytes <= MAX_IDLE_BYTES) return;
    const isInUse = users.size > 0 || copy === null;
    if (isInUse || (entries.size <= MAX_ENTRIES && bytesOf(copy) === 0)) continue;
    entries.delete(key);
    idleBytes -= bytesOf(copy);
    release(copy);
  }
}

const bytesOf = (copy: CopyState): number => (typeof copy === 'object' ? (copy?.bytes ?? 0) : 0);

function release(copy: CopyState): void {
  if (typeof copy === 'object') copy?.close();
  else if (copy) URL.revokeObjectURL(copy);
}
