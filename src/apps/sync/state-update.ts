// The changes of an app's shared state, as messages carry them. Each kind of conversation wraps the same text and tags.
import { tagValue, type Tags } from '#src/core/nostr/tags.ts';
import type { UpdateNotes, WebxdcStateUpdate } from '../types.ts';

/** What has come unnoticed is found after so long. */
export const REFETCH_MS = 60_000;

interface Told {
  readonly content: string;
  readonly tags: Tags;
}

export function readStateUpdate({ content, tags }: Told): WebxdcStateUpdate {
  const [info, document, summary] = ['info', 'document', 'summary'].map((name) => tagValue(tags, name));
  return { payload: payloadOf(content), info, document, summary };
}

/** Nothing that can't be written as JSON has a text. */
export const stateText = (payload: unknown): string => JSON.stringify(payload) ?? 'null';

/** `alt` tells programs that know no apps what it is. */
export const stateTags = (sessionId: string, { document, info, summary }: UpdateNotes): string[][] => [
  ['i', sessionId],
  ['alt', 'Webxdc update'],
  ...Object.entries({ info, document, summary }).flatMap(([name, text]) => (text ? [[name, text]] : [])),
];

function payloadOf(content: string): unknown {
  try {
    return JSON.parse(content);
  } catch {
    return content;
  }
}
