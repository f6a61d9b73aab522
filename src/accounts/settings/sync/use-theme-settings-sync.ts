import { useContext, useEffect, useEffectEvent, useState } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import type { ThemeChoice } from '#src/shell/theme/document-theme.ts';
import { onThemeEdit } from '#src/shell/theme/theme-edits.ts';
import { useMetadataSettingsDoc } from '../documents/use-settings-doc.ts';
import { useSettingsKeys } from '../keys/use-settings-keys.ts';
import { ConfigDoc } from './config-doc.ts';
import { useDelayedJob } from './delayed-job.ts';

const DELAY_MS = 800;

/** Whoever picks a theme wants it everywhere: the first one begins the account's synced settings. */
export function useThemeSettingsSync(): void {
  const isSyncOn = useSetting('automaticSettingsSync');
  const { updateConfig } = useAppContext();
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const { ensure } = useSettingsKeys();
  const { doc, hasNip44Support, isFetched, update } = useMetadataSettingsDoc();
  const [choice, setChoice] = useState<ThemeChoice>();
  // From then on the theme travels with the other settings.
  const isFirst = isFetched && doc === undefined;

  const job = useDelayedJob(
    async () => {
      if (!choice || !isFirst) return;
      await ensure(true);
      await update(choice);
    },
    { delayMs: DELAY_MS, failure: 'Theme settings sync failed; retrying:' },
  );
  const keep = useEffectEvent((picked: ThemeChoice) => {
    if (pubkey) new ConfigDoc('metadata', pubkey, updateConfig).keepChoice(['theme', 'customTheme']);
    setChoice(picked);
  });
  useEffect(() => onThemeEdit(keep), []);
  const isDue = choice !== undefined && isFirst && isSyncOn && hasNip44Support;
  useEffect(() => {
    if (isDue) job.request();
    else job.cancel();
  }, [job, isDue, choice]);
}
