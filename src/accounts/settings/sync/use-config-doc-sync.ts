import { useContext, useEffect, useEffectEvent } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useFromSettings, useSetting } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { legacySplitFallback } from '../documents/read-settings-doc.ts';
import { hasSplitFields } from '../documents/settings-doc.ts';
import { useMetadataSettingsDoc, useSettingsDoc } from '../documents/use-settings-doc.ts';
import { markNotificationSettingsReady } from '../notification-settings-ready.ts';
import { ConfigDoc } from './config-doc.ts';
import { type ConfigDocName, pickDocFields } from './config-fields.ts';
import { useDelayedJob } from './delayed-job.ts';

const DELAY_MS = 800;

/**
 * Syncs the account's settings with one of its documents. Nothing is written for an account that has no synced settings
 * yet.
 */
export function useConfigDocSync(name: ConfigDocName): void {
  const { updateConfig } = useAppContext();
  const isSyncOn = useSetting('automaticSettingsSync');
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const { hasNip44Support, isFetched, isMisplaced, sources, update } = useSettingsDoc(name);
  const metadata = useMetadataSettingsDoc();
  const isOn = isSyncOn && hasNip44Support;
  const mayWrite = isOn && isFetched && metadata.doc !== undefined;
  const older = metadata.sources.find(({ doc }) => hasSplitFields(doc, name));
  const newest = legacySplitFallback(name, sources[0], older);
  const versions = newest && newest !== sources[0] ? [newest, ...sources] : sources;
  const versionIds = versions.map(({ event }) => event.id).join();
  const configDoc = pubkey && new ConfigDoc(name, pubkey, updateConfig);

  const job = useDelayedJob(
    async () => {
      if (!configDoc) return;
      await update(
        async (editions, isLargeAccepted) => {
          await configDoc.takeIn(editions);
          const isStillMisplaced = isMisplaced && editions[0]?.event.pubkey === sources[0]?.event.pubkey;
          return isStillMisplaced || configDoc.hasUnsent() ? configDoc.values(isLargeAccepted) : undefined;
        },
        { ancestors: configDoc.knownIds, onSigned: (version) => configDoc.addOwn(version) },
      );
    },
    { delayMs: DELAY_MS, failure: `Config sync failed for ${name}; retrying:` },
  );

  const writeIfNeeded = useEffectEvent(() => {
    // Always called, because the first call records the settings from which changes are detected.
    configDoc?.noteChanges();
    if ((configDoc?.hasUnsent() || isMisplaced) && mayWrite) job.request();
    else job.cancel();
  });
  const adopt = useEffectEvent(async () => {
    await configDoc?.takeIn(versions);
    if (name === 'notifications') markNotificationSettingsReady(pubkey);
    writeIfNeeded();
  });
  useEffect(() => {
    if (isOn && versionIds) void adopt();
  }, [isOn, versionIds]);

  const snapshot = useFromSettings((config) => JSON.stringify(pickDocFields(config, name)));
  useEffect(() => writeIfNeeded(), [isMisplaced, mayWrite, versionIds, snapshot]);
}
