// Derived values (folded states, cursors, lists) kept on the device, so that a cold start shows the last known state. A
// bounded cache in memory sits in front of the store; values can be large, so an unchanged one is never decoded twice.
import { BoundedMap } from '../bounded-map.ts';
import type { Release } from '../contracts/release.ts';
import { perfSample } from '../debug/performance-timeline.ts';
import { FOLDED_PREFIX, foldedKey } from '../names/kv-prefixes.ts';
import { encodeFolded, parseFoldedJson } from './folded-json.ts';
import { Listeners } from '../listeners.ts';
import { getLocalDb } from './local-db.ts';

/** The last known text of each key, least recently used first. */
const texts = new BoundedMap<string, string>(4_096, (key) => decoded.delete(key));
/** Valid only while `texts` has the same text for the key. */
const decoded = new Map<string, { readonly text: string; readonly value: unknown }>();
const loads = new Map<string, Promise<unknown>>();
const missing = new Set<string>();
const listeners = new Listeners<[key: string]>();
/** Values that a worker has already encoded. Values never change, and some are large. */
const writtenOut = new WeakMap<object, string>();
/** Counts deliberate removals, so that a read that began earlier doesn't restore a removed value. */
let removals = 0;
/** Marks keys in `texts` whose value another tab has replaced. No value has this text. */
const REPLACED = '';
let stopWatching: Release | undefined;

/** Saves encoding the value again when it is stored. `text` must equal `encodeFolded(value)`. */
export const noteFoldedText = (value: object, text: string): void => void writtenOut.set(value, text);

/** Stores a value and notifies the listeners. Never rejects: if storing fails, the next write tries again. */
export async function writeFolded(key: string, value: unknown): Promise<void> {
  watchOtherTabs();
  const text = writtenOut.get(value as object) ?? encodeFolded(value);
  if (texts.get(key) === text) return;
  texts.renew(key, text);
  const wasMissing = missing.delete(key);
  const isRead = wasMissing || decoded.has(key) || loads.has(key);
  if (value === undefined) decoded.delete(key);
  else if (isRead) decoded.set(key, { text, value });
  try {
    await getLocalDb().kv.set(foldedKey(key), text);
  } catch {
    // The store may keep it in memory and try again, but the next write must not consider it stored.
    if (texts.get(key) === text) forget(key);
  }
  listeners.notify(key);
}

/** Always reads the store. The caller must know the type that was written under the key. */
export async function readFolded<T>(key: string): Promise<T | undefined> {
  return decode(await readText(key)) as T | undefined;
}

/** Reads from memory if possible. The value is shared, so callers must not change it. */
export async function readFoldedCached<T>(key: string): Promise<T | undefined> {
  const hit = fresh(key);
  if (hit) {
    texts.renew(key, hit.text);
    return hit.value as T;
  }
  if (missing.has(key)) return undefined;
  let load = loads.get(key);
  if (!load) {
    load = loadDecoded(key).finally(() => {
      if (loads.get(key) === load) loads.delete(key);
    });
    loads.set(key, load);
  }
  return (await load) as T | undefined;
}

export async function deleteFolded(key: string): Promise<void> {
  removals++;
  forget(key);
  missing.delete(key);
  loads.delete(key);
  try {
    await getLocalDb().kv.delete(foldedKey(key));
  } catch {
    // If it stays, the next write overwrites it, or it is removed with the database.
  }
}

/** All values whose keys begin with `prefix`, by the rest of their key. Always reads the store. */
export async function listFolded<T>(prefix: string): Promise<Map<string, T>> {
  const entries = await getLocalDb().kv.list({ prefix: foldedKey(prefix) });
  const values = entries.flatMap(({ key, value: text }): [string, T][] => {
    const value = typeof text === 'string' ? decode(text) : undefined;
    return value === undefined ? [] : [[key.slice(foldedKey(prefix).length), value as T]];
  });
  return new Map(values);
}

export async function listFoldedKeys(prefix: string): Promise<string[]> {
  const entries = await getLocalDb().kv.list({ prefix: foldedKey(prefix) });
  return entries.map(({ key }) => key.slice(FOLDED_PREFIX.length));
}

/** Notifies with the key after each write that changed a value, in any tab. */
export const subscribeFolded = (listener: (key: string) => void): Release => listeners.subscribe(listener);

/** Clears the memory; the stored values stay. */
export function clearFoldCache(): void {
  stopWatching?.();
  stopWatching = undefined;
  removals++;
  texts.clear();
  decoded.clear();
  loads.clear();
  missing.clear();
}

/** Other tabs' changes are read only when the value is needed. */
function watchOtherTabs(): void {
  stopWatching ??= getLocalDb().kv.watch(FOLDED_PREFIX, (stored) => {
    const keys = stored.map((key) => key.slice(FOLDED_PREFIX.length));
    removals++;
    for (const key of keys) {
      missing.delete(key);
      loads.delete(key);
      if (texts.has(key)) texts.set(key, REPLACED);
    }
    for (const key of keys) listeners.notify(key);
  });
}

async function readText(key: string): Promise<string | undefined> {
  watchOtherTabs();
  const [known, removalsBefore] = [texts.get(key), removals];
  try {
    const stored = await getLocalDb().kv.get(foldedKey(key));
    const text = typeof stored === 'string' ? stored : undefined;
    // A value written or deleted during the read is newer than what was read.
    if (texts.get(key) !== known || removals !== removalsBefore) return text;
    if (text !== undefined) texts.renew(key, text);
    else if (known === REPLACED) forget(key);
    return text;
  } catch {
    return undefined;
  }
}

function decode(text: string | undefined): unknown {
  if (text === undefined) return undefined;
  const start = performance.now();
  const value = parseFoldedJson(text);
  perfSample('fold.decode', performance.now() - start, text.length, 'chars');
  return value;
}

async function loadDecoded(key: string): Promise<unknown> {
  const text = await readText(key);
  const written = fresh(key);
  if (written) return written.value;
  // Two tabs often compute the same value.
  const before = decoded.get(key);
  const value = text !== undefined && before?.text === text ? before.value : decode(text);
  if (text !== undefined && value !== undefined && texts.get(key) === text) decoded.set(key, { text, value });
  else if (value === undefined && texts.get(key) === undefined) missing.add(key);
  return value;
}

function fresh(key: string) {
  const entry = decoded.get(key);
  return entry && entry.text === texts.get(key) ? entry : undefined;
}

function forget(key: string): void {
  texts.delete(key);
  decoded.delete(key);
}
