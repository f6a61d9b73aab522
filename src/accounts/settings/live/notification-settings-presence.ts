import { useContext, useEffect, useEffectEvent } from 'react';
import { accountWriteRelays, RELAY_SETTINGS } from '#src/core/config/account-relays.ts';
import { useSetting, useSettings } from '#src/core/config/use-setting.ts';
import type { Release } from '#src/core/contracts/release.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { useNostr } from '#src/core/relay/nostr-provider.tsx';
import { patientPool } from '#src/core/relay/patient-relay.ts';
import { useSettingsKeys } from '../keys/use-settings-keys.ts';
import { markNotificationSettingsReady, useNotificationSettingsReady } from '../notification-settings-ready.ts';
import {
  type NotificationSettingsPresence as Presence,
  probeNotificationSettings,
} from './probe-notification-settings.ts';

/** Includes the time for which the request lets others go first. */
const PROBE_TIMEOUT_MS = 45_000;
/** The delay before each probe; the last one repeats. The settings sync usually finds existing settings before. */
const DELAYS_MS = [2_000, 60_000, 300_000, 900_000];

/** Detects that an account has no notification settings. Existing ones are adopted by the settings sync. */
export function NotificationSettingsPresence(): null {
  const { nostr } = useNostr();
  const relaySettings = useSettings(RELAY_SETTINGS);
  const isSyncOn = useSetting('automaticSettingsSync');
  const { user } = useContext(CurrentUserContext);
  const { keys } = useSettingsKeys();
  const isReady = useNotificationSettingsReady(user?.pubkey);
  const isWanted = !isReady && isSyncOn && user?.signer.nip44 !== undefined;

  const probe = useEffectEvent(async (isFirst: boolean): Promise<Presence> => {
    if (!user) return 'unknown';
    const relays = accountWriteRelays(relaySettings, user.pubkey);
    const signal = AbortSignal.timeout(PROBE_TIMEOUT_MS);
    // Notifications of new messages wait for the first answer.
    const pool = isFirst ? nostr : patientPool(nostr);
    const presence = await probeNotificationSettings(pool, relays, user, keys, signal);
    if (presence === 'absent') markNotificationSettingsReady(user.pubkey);
    return presence;
  });
  useEffect(() => (isWanted ? probeUntilKnown((isFirst) => probe(isFirst)) : undefined), [isWanted, user?.pubkey]);
  return null;
}

function probeUntilKnown(probe: (isFirst: boolean) => Promise<Presence>): Release {
  let timer: ReturnType<typeof setTimeout> | undefined;
  let probes = 0;
  let isProbing = false;
  let isStopped = false;

  const waitForNext = () => {
    clearTimeout(timer);
    timer = setTimeout(() => void run(), DELAYS_MS[Math.min(probes++, DELAYS_MS.length - 1)]);
  };
  const run = async () => {
    // The `online` event starts the next attempt.
    if (isProbing || isStopped || navigator.onLine === false) return;
    isProbing = true;
    const presence = await probe(probes <= 1).catch(() => 'unknown' as const);
    isProbing = false;
    if (presence !== 'unknown') end();
    else if (!isStopped) waitForNext();
  };
  const onOnline = () => void run();
  const end = () => {
    isStopped = true;
    clearTimeout(timer);
    window.removeEventListener('online', onOnline);
  };
  window.addEventListener('online', onOnline);
  waitForNext();
  return end;
}
