// The compiled engine for signatures, for processes that can't fetch it from a server.
import { readFileSync } from 'node:fs';
import { getEventHash } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { openSecp256k1 } from '#src/core/relay/secp256k1-module.ts';
import { loadSignatureEngine } from '#src/core/relay/signature-engine.ts';

const binary = readFileSync('src/core/relay/secp256k1/secp256k1.wasm');

export const compiledEngine = await openSecp256k1(binary);

/** Makes the app's own code use it too. */
export async function loadCompiledEngine(): Promise<void> {
  const { fetch } = globalThis;
  globalThis.fetch = async () => new Response(binary);
  await loadSignatureEngine();
  globalThis.fetch = fetch;
}

/** `pubkey` must be the public key of `secretKey`. */
export function signFast(
  { content, created_at, kind, tags }: EventTemplate,
  secretKey: Uint8Array,
  pubkey: string,
): NostrEvent {
  const rumor = { pubkey, created_at, kind, tags, content };
  const id = getEventHash(rumor);
  const sig = compiledEngine.sign({ hash: id, sk: secretKey });
  if (sig === null) throw new Error('This secret key can not sign.');
  return { ...rumor, id, sig };
}
