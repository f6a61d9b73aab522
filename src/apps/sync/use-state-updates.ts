import { useMemo, useState } from 'react';
import { BoundedMap } from '#src/core/bounded-map.ts';
import type { Tags } from '#src/core/nostr/tags.ts';
import type { WebxdcStateUpdate } from '../types.ts';
import { readStateUpdate } from './state-update.ts';

interface UpdateRow {
  /** Stays the same however often the update is sent. */
  readonly id: string;
  readonly content: string;
  readonly tags: Tags;
}

/** More than any conversation lists. */
const MAX_KNOWN = 4_000;

/** Each update stays the same object however often it is read, so that an app is told of it once. */
export function useStateUpdates(rows: readonly UpdateRow[]): readonly WebxdcStateUpdate[] {
  const [known] = useState(() => new BoundedMap<string, WebxdcStateUpdate>(MAX_KNOWN));
  return useMemo(
    () => [...new Set(rows.map((row) => known.recall(row.id, () => readStateUpdate(row))))],
    [rows, known],
  );
}
