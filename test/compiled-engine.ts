// The compiled engine for signatures, in a process that has no server to fetch it from.
import { readFileSync } from 'node:fs';
import { getEventHash } from 'nostr-tools/pure';
import type { EventTemplate, NostrEvent } from '#src/core/contracts/events.ts';
import { openSecp256k1 } from '#src/core/relay/secp256k1-module.ts';
import { loadSignatureEngine } from '#src/core/relay/signature-engine.ts';

const binary = readFileSync('node_modules/nostr-wasm/public/out/secp256k1.wasm');

export const compiledEngine = await openSecp256k1(binary);

/** Gives it to the page's own code as well. */
export async function loadCompiledEngine(): Promise<void> {
  const { fetch } = globalThis;
  globalThis.fetch = async () => new Response(binary);
  await loadSignatureEngine();
  globalThis.fetch = fetch;
}

/** `pubkey` belongs to the key. */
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
