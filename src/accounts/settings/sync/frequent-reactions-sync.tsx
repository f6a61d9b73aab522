import { useContext, useEffect, useEffectEvent } from 'react';
import type { Release } from '#src/core/contracts/release.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import type { SyncedReaction } from '../documents/settings-doc.ts';
import { useMetadataSettingsDoc, useSettingsDoc } from '../documents/use-settings-doc.ts';
import { useDelayedJob } from './delayed-job.ts';
import { useIsSettingsSyncOn } from './use-is-settings-sync-on.ts';

const DELAY_MS = 10_000;

/** The list in which this device counts them. */
export interface FrequentReactionList {
  readonly get: (pubkey: string) => readonly SyncedReaction[];
  readonly merge: (pubkey: string, remote: readonly SyncedReaction[]) => void;
  readonly onCounted: (listener: (pubkey: string) => void) => Release;
}

/** Syncs the account's most used emoji with its other devices. */
export function FrequentReactionsSync({ list }: { readonly list: FrequentReactionList }): null {
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const reactions = useSettingsDoc('reactions');
  const metadata = useMetadataSettingsDoc();
  const isOn = useIsSettingsSyncOn() && reactions.isFetched;

  const job = useDelayedJob(
    async () => {
      if (!pubkey || !isOn) return;
      await reactions.update((editions) => {
        for (const { doc } of editions) list.merge(pubkey, doc.frequentReactions ?? []);
        return { frequentReactions: list.get(pubkey) };
      });
    },
    { delayMs: DELAY_MS, failure: 'Frequent-reaction sync failed:' },
  );
  useEffect(
    () =>
      list.onCounted((counted) => {
        if (counted === pubkey) job.request();
      }),
    [job, list, pubkey],
  );

  const versions = [...reactions.sources, ...metadata.sources.slice(0, 1)];
  const adopt = useEffectEvent(() => {
    for (const { doc } of versions) if (pubkey && doc.frequentReactions) list.merge(pubkey, doc.frequentReactions);
  });
  const versionIds = versions.map(({ event }) => event.id).join();
  useEffect(() => {
    if (isOn) adopt();
  }, [isOn, versionIds]);
  return null;
}
