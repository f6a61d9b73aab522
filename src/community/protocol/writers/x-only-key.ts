import { isHex64, type Pubkey } from '#src/core/contracts/ids.ts';
import { signatureEngine } from '#src/core/relay/signature-engine.ts';

/** Whether the text is a public key in the sense of BIP-340: 64 lowercase hex characters with a point on the curve. */
export const isXOnlyKey = (text: unknown): text is Pubkey => isHex64(text) && signatureEngine().isPublicKey(text);
