// The changes of an app's shared state, as messages carry them. Each kind of conversation wraps the same text and tags.
import { NO_RETRY_QUERY_OPTIONS } from '#src/core/query-options.ts';
import { tagValue, type Tags } from '#src/core/nostr/tags.ts';
import type { UpdateNotes, WebxdcStateUpdate } from '../types.ts';

/** What has come unnoticed is found after a minute. An app that is opened again must not begin with what it had before. */
export const APP_QUERY_OPTIONS = { ...NO_RETRY_QUERY_OPTIONS, refetchInterval: 60_000, gcTime: 0 } as const;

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
    const payload: unknown = JSON.parse(content);
    return isTooDeep(payload) ? content : payload;
  } catch {
    return content;
  }
}

/** Browsers can't hand such values to an app, and a single one would keep all others from it. */
const isTooDeep = (value: unknown, left = 500): boolean =>
  left === 0 ||
  (typeof value === 'object' && value !== null && Object.values(value).some((each) => isTooDeep(each, left - 1)));
