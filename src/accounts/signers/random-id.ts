import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';

/** Browsers offer `randomUUID` only to pages served over https. */
export const randomId = (): string => bytesToHex(randomBytes(16));
