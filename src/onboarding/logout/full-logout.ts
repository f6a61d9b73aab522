import { announceAccountExit, runAccountExitHooks } from '#src/accounts/login/account-exit.ts';
import { resetDecryptConsent } from '#src/accounts/login/decrypt-consent.ts';
import { once } from '#src/accounts/login/once.ts';
import { resetClockOffset } from '#src/core/clock.ts';
import { setActivePubkey } from '#src/core/config/active-account.ts';
import type { Pubkey } from '#src/core/contracts/ids.ts';
import { runExitResets } from '#src/core/exit-resets.ts';
import { stopSync } from '#src/core/sync/sync-scheduler.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { translate } from '#src/i18n/translate.ts';
import { addExitLogLine, finishExitLog, startExitLog } from '#src/shell/ui/brand/exit-log.ts';
import { eraseDevice } from './erase-device.ts';
import { beginWipe, forgetLogins } from './owed-wipe.ts';

const STEPS = messageDescriptorMap({
  teardown: { id: 'exitLog.teardown', defaultMessage: 'closing secure channel' },
  purge: { id: 'exitLog.purge', defaultMessage: 'purging local vault' },
  done: { id: 'exitLog.signedOff', defaultMessage: 'signed off' },
});

/** The page reloads after this time, even if something hangs, and then finishes the wipe. */
const RELOAD_AT_LATEST_MS = 3_000;
const HOOKS_TIMEOUT_MS = 1_500;

/** Logs out the last account and removes all its data from the device. Never rejects. Ends with a reload. */
export async function fullLogout(pubkey: Pubkey | null): Promise<void> {
  startExitLog('logout', pubkey ?? '');
  const reload = once(() => window.location.assign('/'));
  const fallback = setTimeout(reload, RELOAD_AT_LATEST_MS);
  beginWipe();
  await forgetLogins();
  setActivePubkey(null);
  announceAccountExit(pubkey, null);

  addExitLogLine('teardown', translate(STEPS.teardown));
  await runAccountExitHooks('final-logout', HOOKS_TIMEOUT_MS);
  addExitLogLine('purge', translate(STEPS.purge));
  await purgeDevice();
  finishExitLog(translate(STEPS.done));
  clearTimeout(fallback);
  reload();
}

/** Stops everything that runs for the account, then removes its data from memory and from the device. */
async function purgeDevice(): Promise<void> {
  stopSync();
  resetDecryptConsent();
  resetClockOffset();
  void runExitResets();
  await eraseDevice();
  // Something may have read data again while the databases were being deleted.
  void runExitResets();
}
