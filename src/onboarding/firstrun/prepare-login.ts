// What every login needs, whoever it is. It starts while the user is still entering the key.
import type { RelayPool } from '#src/core/contracts/relay.ts';
import { prepareCryptoWorkers } from '#src/core/relay/crypto-workers.ts';
import { loadSignatureEngine } from '#src/core/relay/signature-engine.ts';
import { prepareToFold } from '#src/community/sync/control/folding/control-folder.ts';
import { prepareToOpen } from '#src/community/sync/opening/open-together.ts';

/** Connects to the site's own relays, and starts the workers that check and decrypt what these send. */
export function prepareLogin(pool: Pick<RelayPool, 'connect'>): void {
  pool.connect();
  void loadSignatureEngine();
  prepareCryptoWorkers();
  prepareToOpen();
  prepareToFold();
}
