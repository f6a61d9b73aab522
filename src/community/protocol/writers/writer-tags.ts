// The tags that state the writer epoch of a message and prove that its author was one of the writers.
import type { PlainRumor, WriterLog } from '../types.ts';
import { isValidWriterCertificate } from './writer-certificate.ts';
import { certifierOf, isOpenAt, isWriterSpanActive, wasWriterStopped } from './writer-log.ts';

const EPOCH_TAG = 'wepoch';
const CERTIFICATE_TAG = 'wcert';

export const writerTags = (epoch: number, certificate?: string): string[][] => [
  [EPOCH_TAG, String(epoch)],
  ...(certificate === undefined ? [] : [[CERTIFICATE_TAG, certificate]]),
];

/** `undefined` for a message under the channel's own key; NaN if the tag isn't a number. */
export function writerEpochOf(tags: readonly (readonly string[])[]): number | undefined {
  const tag = tags.find(([name]) => name === EPOCH_TAG);
  return tag && Number(tag[1]);
}

export type JudgedMessage = Pick<PlainRumor, 'author' | 'ms' | 'tags'>;

/** Whether the channel's log allows the message, given its time, its writer epoch and its author's certificate. */
export function isAllowedByWriterLog(log: WriterLog, communityId: Uint8Array, message: JudgedMessage): boolean {
  const { author, ms, tags } = message;
  const epoch = writerEpochOf(tags);
  if (epoch === undefined) return isOpenAt(log, ms);
  if (!isWriterSpanActive(log, epoch, ms) || wasWriterStopped(log, epoch, author, ms)) return false;
  if (!certifierOf(log, epoch)) return true;
  const certificate = tags.find(([name]) => name === CERTIFICATE_TAG)?.[1];
  return certificate !== undefined && isValidWriterCertificate(communityId, log, epoch, author, certificate);
}
