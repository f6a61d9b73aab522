import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, utf8ToBytes } from '@noble/hashes/utils.js';
import { useMemo, useState } from 'react';
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Tags } from '#src/core/nostr/tags.ts';
import type { ListedUpdate } from '../types.ts';
import { readStateUpdate } from './state-update.ts';

interface UpdateRow {
  /** Stays the same however often the update is sent. */
  readonly id: string;
  readonly content: string;
  readonly tags: Tags;
}

/** More than any conversation lists. */
const MAX_KNOWN = 4_000;

/** Each update keeps its identity when it is read again, so that an app receives it only once. */
export function useStateUpdates(rows: readonly UpdateRow[]): readonly ListedUpdate[] {
  const [known] = useState(() => new BoundedMap<string, ListedUpdate>(MAX_KNOWN));
  return useMemo(
    () => [
      ...new Set(rows.map((row) => known.recall(row.id, () => ({ id: shortIdOf(row.id), ...readStateUpdate(row) })))),
    ],
    [rows, known],
  );
}

/** Shortened, because the device stores thousands of them. */
const shortIdOf = (id: string): string => bytesToHex(sha256(utf8ToBytes(id)).subarray(0, 12));
