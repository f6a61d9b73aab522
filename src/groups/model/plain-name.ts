import { visibleName } from '#src/core/profiles/visible-name.ts';
import type { RelayInfo } from '#src/core/relay/relay-info.ts';

const MAX_CHARS = 100;

/** A name that others have given, as one line of a length that can be shown. */
export const plainName = (text: string): string =>
  text.slice(0, MAX_CHARS).toWellFormed().split(/\s+/).map(visibleName).filter(Boolean).join(' ');

/** What a server calls itself, or its address. */
export const serverNameOf = (info: RelayInfo | undefined, relayUrl: string): string =>
  plainName(info?.name ?? '') || relayUrl.replace(/^wss?:\/\//i, '');
