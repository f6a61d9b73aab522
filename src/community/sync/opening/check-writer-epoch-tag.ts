import { StreamError } from '#src/community/protocol/codec/stream-error.ts';

/**
 * Checks that only messages under a writer key have the tag for it. Otherwise, a message could be copied from one
 * address to the other. Throws a `StreamError`.
 */
export function checkWriterEpochTag(tags: readonly (readonly string[])[], writerEpoch?: number): void {
  const values = tags.flatMap(([name, value]) => (name === 'wepoch' ? [value] : []));
  if (writerEpoch === undefined) {
    if (values.length > 0) throw new StreamError('binding-mismatch', 'wepoch at the read address');
  } else if (values.length !== 1 || values[0] !== String(writerEpoch)) {
    throw new StreamError('binding-mismatch', 'wepoch does not match the writer address');
  }
}
