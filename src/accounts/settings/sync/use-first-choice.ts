import { useContext, useEffect, useEffectEvent, useState } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useFromSettings } from '#src/core/config/use-setting.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { onThemeEdit } from '#src/shell/theme/theme-edits.ts';
import { ConfigDoc } from './config-doc.ts';
import { CONFIG_DOC_NAMES, pickDocFields } from './config-fields.ts';
import { useDelayedJob } from './delayed-job.ts';
import { useSettingsStart } from './use-settings-start.ts';

const DELAY_MS = 800;

/**
 * Starts the account's synced settings with the first change by the user, which would otherwise be lost with the next
 * logout.
 */
export function useFirstChoice(): void {
  const { updateConfig } = useAppContext();
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const { canStart, start } = useSettingsStart();
  const [themeEdits, setThemeEdits] = useState(0);

  const keepTheme = useEffectEvent(() => {
    if (pubkey) new ConfigDoc('metadata', pubkey, updateConfig).keepTheme();
    setThemeEdits((count) => count + 1);
  });
  useEffect(() => onThemeEdit(() => keepTheme()), []);

  const job = useDelayedJob(start, { delayMs: DELAY_MS, failure: 'Synced settings could not begin; retrying:' });
  const hasChosen = useEffectEvent(
    () =>
      pubkey !== undefined && CONFIG_DOC_NAMES.some((name) => new ConfigDoc(name, pubkey, updateConfig).isOnlyHere()),
  );
  const snapshot = useFromSettings((config) =>
    canStart ? JSON.stringify(CONFIG_DOC_NAMES.map((name) => pickDocFields(config, name))) : '',
  );
  useEffect(() => {
    if (canStart && hasChosen()) job.request();
    else job.cancel();
  }, [job, canStart, snapshot, themeEdits]);
}
