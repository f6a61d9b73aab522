// The page's compiled engine, in a process that has no server to fetch it from.
import { readFileSync } from 'node:fs';
import { loadSignatureEngine } from '#src/core/relay/signature-engine.ts';

export async function loadCompiledEngine(): Promise<void> {
  const { fetch } = globalThis;
  globalThis.fetch = async () => new Response(readFileSync('node_modules/nostr-wasm/public/out/secp256k1.wasm'));
  await loadSignatureEngine();
  globalThis.fetch = fetch;
}
