// Changes of an app's shared state, as sent in messages. Each kind of conversation uses the same content and tags.
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { tagValue, type Tags } from '#src/core/nostr/tags.ts';
import type { UpdateNotes, WebxdcStateUpdate } from '../types.ts';

/**
 * Missed updates are found after a minute at the latest. Without a cache, because an app that is opened again must not
 * start with outdated updates.
 */
export const APP_QUERY_OPTIONS = { ...NO_RETRY_QUERY_OPTIONS, refetchInterval: 60_000, gcTime: 0 } as const;

interface StateEvent {
  readonly content: string;
  readonly tags: Tags;
}

export function readStateUpdate({ content, tags }: StateEvent): WebxdcStateUpdate {
  const [info, document, summary] = ['info', 'document', 'summary'].map((name) => tagValue(tags, name));
  return { payload: payloadOf(content), info, document, summary };
}

/** Values that can't be converted to JSON become null. */
export const stateText = (payload: unknown): string => JSON.stringify(payload) ?? 'null';

/** `alt` describes the event to clients that don't support apps. */
export const stateTags = (sessionId: string, { document, info, summary }: UpdateNotes): string[][] => [
  ['i', sessionId],
  ['alt', 'Webxdc update'],
  ...Object.entries({ info, document, summary }).flatMap(([name, text]) => (text ? [[name, text]] : [])),
];

function payloadOf(content: string): unknown {
  try {
    const payload: unknown = JSON.parse(content);
    return isTooDeep(payload) ? content : payload;
  } catch {
    return content;
  }
}

/** Browsers can't pass such values to an app, and a single one would block all others. */
const isTooDeep = (value: unknown, left = 500): boolean =>
  left === 0 ||
  (typeof value === 'object' && value !== null && Object.values(value).some((each) => isTooDeep(each, left - 1)));
