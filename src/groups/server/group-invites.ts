import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import type { RelayGroup } from '../types.ts';
import { buildShareUrl } from '#src/shell/routes/route-functions.ts';

const CODE_BYTES = 6;

export const randomInviteCode = (): string => bytesToHex(randomBytes(CODE_BYTES));

/** A link that opens the channel and admits whoever uses it. */
export const groupInviteLink = ({ id, relay }: Pick<RelayGroup, 'id' | 'relay'>, code: string): string =>
  `${buildShareUrl({ kind: 'nip29', relayUrl: relay, groupId: id })}?code=${encodeURIComponent(code)}`;
