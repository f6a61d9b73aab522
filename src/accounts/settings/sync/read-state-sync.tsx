import { useEffect, useEffectEvent } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { SettingsDocVersion } from '../documents/read-settings-doc.ts';
import { useMetadataSettingsDoc, useSettingsDoc } from '../documents/use-settings-doc.ts';
import { useReadState, type ReadStateMap } from '../read-state-context.ts';
import { mergeReadState } from '../read-state.ts';
import { useDelayedJob } from './delayed-job.ts';
import { isSameValue } from './merge-settings.ts';
import { planReadStateSync, readStateDelta, syncedReadState } from './plan-read-state-sync.ts';
import { useIsSettingsSyncOn } from './use-is-settings-sync-on.ts';

const DELAY_MS = 4_000;
const NOTHING_READ: ReadStateMap = {};

/** Brings what was read here to the account's other devices, and the other way round. */
export function ReadStateSync(): null {
  const { readState, hydrate } = useReadState();
  const full = useSettingsDoc('read-state');
  const recent = useSettingsDoc('read-state-recent');
  const metadata = useMetadataSettingsDoc();
  const isOn = useIsSettingsSyncOn();
  const { type: plan } = planReadStateSync(
    readState,
    full.doc?.readState ?? NOTHING_READ,
    recent.doc?.readState ?? NOTHING_READ,
  );

  const job = useDelayedJob(
    async () => {
      const written =
        plan === 'rollover'
          ? await full.update((editions) => ({ readState: syncedReadState(withEditions(readState, editions)) }))
          : full;
      await recent.update((editions) => {
        const changed = readStateDelta(
          syncedReadState(withEditions(readState, editions)),
          written?.doc?.readState ?? NOTHING_READ,
        );
        return isSameValue(changed, editions[0]?.doc.readState) ? undefined : { readState: changed };
      });
    },
    { delayMs: DELAY_MS, failure: 'Read-state sync failed:' },
  );
  const isDue = isOn && full.isFetched && recent.isFetched && plan !== 'none';
  useEffect(() => {
    if (isDue) job.request();
    else job.cancel();
  }, [job, isDue, readState]);

  const versions = [...full.sources, ...recent.sources, ...metadata.sources.slice(0, 1)];
  const adopt = useEffectEvent(() => {
    for (const { doc } of versions) if (doc.readState) hydrate(doc.readState);
  });
  const versionIds = versions.map(({ event }) => event.id).join();
  useEffect(() => {
    if (isOn) adopt();
  }, [isOn, versionIds]);
  return null;
}

/** What any of them knows to be read. */
const withEditions = (readState: ReadStateMap, editions: readonly SettingsDocVersion[]): ReadStateMap =>
  editions.reduce((all, { doc }) => mergeReadState(all, doc.readState ?? NOTHING_READ, nowSeconds()), readState);
