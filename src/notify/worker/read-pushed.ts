import { isRecord, parseJsonObject } from '#src/core/shapes.ts';
import { parseRelayEvent } from '#src/core/relay/relay-frames.ts';
import type { PushedEvent } from './types.ts';

/** Accepts an event, or an object with `event` and its `relay`. Returns undefined for anything else. */
export function readPushed(text: string): PushedEvent | undefined {
  const payload = parseJsonObject(text);
  const event = parseRelayEvent(isRecord(payload?.event) ? payload.event : payload);
  if (!event) return undefined;
  return { event, ...(typeof payload?.relay === 'string' && { relay: payload.relay }) };
}
