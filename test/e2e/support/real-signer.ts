// A third-party remote signer (NIP-46).
import { nsecEncode } from 'nostr-tools/nip19';
import { generateSecretKey } from 'nostr-tools/pure';
import type { Page } from 'playwright-core';
import { onTestFinished } from 'vitest';
import { startServer } from '../../real-servers.ts';

const ADDRESS = /bunker:\/\/\S+/;

/**
 * Runs until the test ends. `account` is the secret key that it signs with, and `code` the connection link that the
 * login page shows.
 */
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
    /** Its owner may have chosen another account in the meantime. */
    comeBack: (chosen = account) => server.start(call(chosen)),
  };
}

/** Reads the connection link from the login page. */
export async function showSignerCode(page: Page): Promise<string> {
  await page.getByRole('button', { name: 'More login options' }).click();
  await page.getByRole('menuitem', { name: 'Connect remote signer' }).click();
  return page.getByLabel('Signer connect link').inputValue();
}
