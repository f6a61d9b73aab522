import { FORMER_JUNK_WRAPS, JUNK_WRAPS_PREFIX } from '#src/core/names/kv-prefixes.ts';
import { WrapIdSet } from '../../store/seen-wraps.ts';

/** Remembers wraps at control addresses that can't be decrypted, so that each is only tried once. */
const junk = new WrapIdSet({ prefix: JUNK_WRAPS_PREFIX, formerName: FORMER_JUNK_WRAPS, chunks: 16 });

/** Resolves when the stored ids have been loaded. `isJunkWrap` needs that. */
export const junkWrapsReady = (): Promise<void> => junk.ready();
export const isJunkWrap = ({ id }: { readonly id: string }): boolean => junk.has(id);
export const markJunkWraps = (ids: Iterable<string>): void => junk.add(ids);
export const resetJunkWraps = (): void => junk.reset();
