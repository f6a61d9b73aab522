import { useEffect, useEffectEvent } from 'react';
import { nowSeconds } from '#src/core/clock.ts';
import type { SettingsDocVersion } from '../settings/documents/read-settings-doc.ts';
import { useMetadataSettingsDoc, useSettingsDoc } from '../settings/documents/use-settings-doc.ts';
import { useReadState, type ReadStateMap } from './read-state-context.ts';
import { mergeReadState } from './read-state.ts';
import { useDelayedJob } from '../settings/sync/delayed-job.ts';
import { isSameValue } from '../settings/sync/merge-settings.ts';
import { furtherReadState, planReadStateSync, readStateDelta, syncedReadState } from './plan-read-state-sync.ts';
import { useIsSettingsSyncOn } from '../settings/sync/use-is-settings-sync-on.ts';

const DELAY_MS = 4_000;
const NOTHING_READ: ReadStateMap = {};

/** Syncs the read positions with the account's other devices. */
export function ReadStateSync(): null {
  const { readState, hydrate } = useReadState();
  const full = useSettingsDoc('read-state');
  const recent = useSettingsDoc('read-state-recent');
  const more = useSettingsDoc('read-state-more');
  const metadata = useMetadataSettingsDoc();
  const isOn = useIsSettingsSyncOn();
  const plan = planReadStateSync(readState, readStateOf(full), readStateOf(recent));
  const synced = [full, recent, more].map(readStateOf);
  const isMoreMissing = Object.entries(furtherReadState(readState)).some(([key, secs]) =>
    synced.every((positions) => secs > (positions[key] ?? 0)),
  );

  const job = useDelayedJob(
    async () => {
      const allRead = (editions: readonly SettingsDocVersion[]) => syncedReadState(withEditions(readState, editions));
      const rollover =
        plan === 'rollover' ? await full.update((editions) => ({ readState: allRead(editions) })) : undefined;
      const copied = rollover?.doc.readState ?? readStateOf(full);
      await recent.update((editions) => {
        const changed = readStateDelta(allRead(editions), copied);
        return isSameValue(changed, editions[0]?.doc.readState) ? undefined : { readState: changed };
      });
      if (!isMoreMissing) return;
      await more.update((editions) => ({ readState: furtherReadState(withEditions(readState, editions)) }));
    },
    { delayMs: DELAY_MS, failure: 'Read-state sync failed:' },
  );
  const areFetched = full.isFetched && recent.isFetched && more.isFetched;
  const isDue = isOn && areFetched && (plan !== 'none' || isMoreMissing);
  useEffect(() => {
    if (isDue) job.request();
    else job.cancel();
  }, [job, isDue, readState]);

  const versions = [...full.sources, ...recent.sources, ...more.sources, ...metadata.sources.slice(0, 1)];
  const adopt = useEffectEvent(() => {
    for (const { doc } of versions) if (doc.readState) hydrate(doc.readState);
  });
  const versionIds = versions.map(({ event }) => event.id).join();
  useEffect(() => {
    if (isOn) adopt();
  }, [isOn, versionIds]);
  return null;
}

const readStateOf = ({ doc, isMisplaced }: Pick<ReturnType<typeof useSettingsDoc>, 'doc' | 'isMisplaced'>) =>
  (isMisplaced ? undefined : doc?.readState) ?? NOTHING_READ;

/** Merges the read positions of all editions. */
const withEditions = (readState: ReadStateMap, editions: readonly SettingsDocVersion[]): ReadStateMap =>
  editions.reduce((all, { doc }) => mergeReadState(all, doc.readState ?? NOTHING_READ, nowSeconds()), readState);
