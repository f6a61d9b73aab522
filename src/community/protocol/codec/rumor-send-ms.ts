import { StreamError } from './stream-error.ts';

/** A rumor's send time in milliseconds, as its author states it. */
export function rumorSendMs(createdAt: number, tags: readonly (readonly string[])[]): number {
  const tag = tags.find(([name]) => name === 'ms');
  if (!tag) return createdAt * 1000;
  const ms = tag[1] ?? '';
  if (!/^(?:0|[1-9]\d{0,2})$/.test(ms)) throw new StreamError('bad-ms', `malformed ms tag: ${ms}`);
  return createdAt * 1000 + Number(ms);
}
