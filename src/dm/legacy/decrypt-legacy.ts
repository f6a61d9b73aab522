import type { LoginMethod } from '#src/core/contracts/account.ts';
import type { Rumor } from '#src/core/contracts/events.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import type { Signer } from '#src/core/contracts/signer.ts';
import { syncLog } from '#src/core/debug/sync-log.ts';
import { gateBulkDecrypt, needsDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { decryptContentOnce } from '#src/core/store/plaintext-memo.ts';
import { dmPeerOf } from './legacy-messages.ts';

interface Reader {
  readonly signer: Signer;
  readonly self: Pubkey;
  readonly method: LoginMethod;
}

/**
 * Calls back with each decrypted text. Messages that can't be decrypted now are skipped, because the signer may only be
 * temporarily unavailable.
 */
export async function decryptLegacy(
  { self, signer }: Pick<Reader, 'self' | 'signer'>,
  events: readonly Rumor[],
  onText: (id: string, text: string) => void,
): Promise<void> {
  const decrypt = async (event: Rumor) => {
    const peer = dmPeerOf(event, self);
    const { nip04 } = signer;
    if (peer && nip04)
      onText(event.id, await decryptContentOnce(nip04, event, (from, text) => from.decrypt(peer, text)));
  };
  await Promise.all(
    events.map((event) =>
      decrypt(event).catch((error: unknown) => syncLog('dm', `${event.id} stays locked`, { error })),
    ),
  );
}

/**
 * Like `decryptLegacy`, for messages that the user hasn't explicitly chosen. With an external signer, the user is asked
 * first.
 */
export async function decryptLegacyUnasked(
  reader: Reader,
  events: readonly Rumor[],
  onText: (id: string, text: string) => void,
): Promise<void> {
  const { method, self, signer } = reader;
  const items = events.map((event) => ({ counterparty: dmPeerOf(event, self) ?? '', ciphertext: event.content }));
  if (await gateBulkDecrypt(signer, 'nip04', items, needsDecryptConsent(method))) {
    await decryptLegacy(reader, events, onText);
  }
}
