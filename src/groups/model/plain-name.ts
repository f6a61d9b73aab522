import { visibleName } from '#src/core/profiles/visible-name.ts';
import type { RelayInfo } from '#src/core/relay/relay-info.ts';

const MAX_CHARS = 100;

/** Converts a name written by others to a single line of limited length. */
export const plainName = (text: string): string =>
  text.slice(0, MAX_CHARS).toWellFormed().split(/\s+/).map(visibleName).filter(Boolean).join(' ');

/** The server's own name, or its address. */
export const serverNameOf = (info: RelayInfo | undefined, relayUrl: string): string =>
  plainName(info?.name ?? '') || relayUrl.replace(/^wss?:\/\//i, '');
