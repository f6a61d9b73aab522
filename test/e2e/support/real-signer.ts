// A signer that other people wrote (NIP-46).
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { startServer } from '../../real-servers.ts';

const ADDRESS = /bunker:\/\/\S+/;

/** Until the test is over. `account` is the secret key with which it signs, `code` what the page shows for signers to read. */
export async function startRealSigner(account: string, relay: string, code?: string) {
  const signerKey = nsecEncode(generateSecretKey());
  const call =
    (secret: string, ...more: readonly string[]) =>
    () => ({ args: [secret, signerKey, relay, ...more], ready: ADDRESS });
  const server = await startServer('remote-signer', call(account, ...(code ? [code] : [])));
  onTestFinished(() => server.close());
  return {
    server,
    address: ADDRESS.exec(server.output())![0],
    /** Its owner may have chosen another account meanwhile. */
    comeBack: (chosen = account) => server.start(call(chosen)),
  };
}

/** On the login screen. */
export async function showSignerCode(page: Page): Promise<string> {
  await page.getByRole('button', { name: 'More login options' }).click();
  await page.getByRole('menuitem', { name: 'Connect remote signer' }).click();
  return page.getByLabel('Signer connect link').inputValue();
}
