import { TriangleAlert, X } from 'lucide-react';
import { useState } from 'react';
import { useCurrentUser } from '#src/accounts/login/current-user.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { ConfirmDialog } from '#src/shell/ui/overlays/confirm-dialog.tsx';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { TextListRows } from '#src/shell/ui/settings/text-list-rows.tsx';
import {
  DEFAULT_CURATION_KEYWORD,
  formatCurationSources,
  isDefaultCurationKeyword,
  parseCurationList,
} from '#src/community/admin/listings/curation/curation-source.ts';
import { useUnfilteredDiscoverAllowed } from '#src/community/admin/listings/curation/use-discover-curation.ts';
import { addCurationEntries, curationEntries } from './curation-entries.ts';
import { CuratorEntry } from './curator-entry.tsx';

const MESSAGES = messageDescriptorMap({
  label: { id: 'discoverCuration.label', defaultMessage: 'Curators' },
  description: {
    id: 'discoverCuration.description',
    defaultMessage:
      'Discover shows what your curators and the people they follow have shared, alongside your own network.',
  },
  empty: { id: 'discoverCuration.empty', defaultMessage: 'No curators. Only your network.' },
  unfilteredInfoLabel: { id: 'discoverCuration.unfilteredInfoLabel', defaultMessage: 'About no curators' },
  unfilteredInfo: {
    id: 'discoverCuration.unfilteredInfo',
    defaultMessage:
      'With no curators, Discover shows only what you, the people you follow and the people they follow have shared.',
  },
  showEveryone: { id: 'discoverCuration.showEveryone', defaultMessage: 'Turn off filtering' },
  placeholder: { id: 'discoverCuration.placeholder', defaultMessage: 'npub1… or naddr1…' },
  addLabel: { id: 'discoverCuration.addLabel', defaultMessage: 'Add a curator' },
  addDevelopers: { id: 'discoverCuration.addDevelopers', defaultMessage: 'Add OSTREL Developers' },
  reset: { id: 'discoverCuration.reset', defaultMessage: 'Reset to default' },
  remove: { id: 'discoverCuration.remove', defaultMessage: 'Remove curator' },
  everyone: { id: 'discoverCuration.everyone', defaultMessage: 'Unfiltered' },
  everyoneDetail: { id: 'discoverCuration.everyoneDetail', defaultMessage: "Anyone's listings. This device only." },
  removeEveryone: { id: 'discoverCuration.removeEveryone', defaultMessage: 'Turn off unfiltered' },
  confirmTitle: { id: 'discoverUnfiltered.confirmTitle', defaultMessage: 'Unfiltered Discover' },
  confirmDescription: {
    id: 'discoverUnfiltered.confirmDescription',
    defaultMessage:
      'OSTREL does not review, moderate or endorse unfiltered listings. They may include spam, scams, and offensive or illegal content. You view them at your own risk; OSTREL and its developers are not responsible for them.',
  },
  confirm: { id: 'discoverUnfiltered.confirm', defaultMessage: 'I understand' },
});

/** The curators whose recommendations Discover shows, besides those of the account's contacts. */
export function DiscoverCurationSettings() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const { discoverCuration: setting, discoverUnfiltered } = useSettings(['discoverCuration', 'discoverUnfiltered']);
  const isSignedIn = useCurrentUser().user !== undefined;
  const isAllowed = useUnfilteredDiscoverAllowed() && isSignedIn;
  const [error, setError] = useState<string>();
  const [isAsking, setAsking] = useState(false);
  const entries = curationEntries(setting);
  const isUnfiltered = isAllowed && discoverUnfiltered && setting.trim().toLowerCase() === 'none';

  /** Adding a curator, or removing the last one, turns the unfiltered mode off. */
  const change = (discoverCuration: string) =>
    updateConfig((config) => ({ ...config, discoverCuration, discoverUnfiltered: false }));
  const setUnfiltered = (isOn: boolean) =>
    updateConfig((config) => ({
      ...config,
      discoverUnfiltered: isOn,
      ...(isOn && { discoverCuration: 'none' }),
    }));
  const add = (text: string): boolean => {
    const parsed = parseCurationList(text);
    if (!parsed.ok) {
      setError(parsed.error);
      return false;
    }
    if (parsed.none) {
      if (!isUnfiltered) change('none');
      setAsking(isAllowed && !isUnfiltered);
      return true;
    }
    const next = addCurationEntries(entries, text);
    if (next.length > entries.length) change(formatCurationSources(next));
    return true;
  };

  return (
    <>
      <SettingsRow label={formatMessage(MESSAGES.label)} description={formatMessage(MESSAGES.description)} />
      {isUnfiltered && (
        <SettingsRow
          icon={<TriangleAlert />}
          tone="warning"
          label={formatMessage(MESSAGES.everyone)}
          description={formatMessage(MESSAGES.everyoneDetail)}
        >
          <IconButton label={formatMessage(MESSAGES.removeEveryone)} onClick={() => setUnfiltered(false)}>
            <X />
          </IconButton>
        </SettingsRow>
      )}
      {entries.length === 0 && !isUnfiltered && (
        <SettingsRow>
          <span className="flex items-center gap-1 text-muted-foreground">
            {formatMessage(MESSAGES.empty)}
            {isAllowed && (
              <SettingsInfo label={formatMessage(MESSAGES.unfilteredInfoLabel)}>
                <span className="block">{formatMessage(MESSAGES.unfilteredInfo)}</span>
                <Button variant="ghost" size="small" className="mt-2" onClick={() => setAsking(true)}>
                  {formatMessage(MESSAGES.showEveryone)}
                </Button>
              </SettingsInfo>
            )}
          </span>
        </SettingsRow>
      )}
      <TextListRows
        isCode
        entries={entries}
        drawEntry={(entry) => <CuratorEntry entry={entry} />}
        removeLabel={() => formatMessage(MESSAGES.remove)}
        onRemove={(removed) => change(formatCurationSources(entries.filter((entry) => entry !== removed)))}
        onAdd={add}
        error={error}
        onEdit={() => setError(undefined)}
        addLabel={formatMessage(MESSAGES.addLabel)}
        placeholder={formatMessage(MESSAGES.placeholder)}
      >
        <div className="flex flex-wrap gap-2 empty:hidden">
          {!entries.some(isDefaultCurationKeyword) && (
            <Button size="small" onClick={() => change(formatCurationSources([DEFAULT_CURATION_KEYWORD, ...entries]))}>
              {formatMessage(MESSAGES.addDevelopers)}
            </Button>
          )}
          {setting.trim() !== '' && (
            <Button size="small" onClick={() => change('')}>
              {formatMessage(MESSAGES.reset)}
            </Button>
          )}
        </div>
      </TextListRows>
      {isAsking && (
        <ConfirmDialog
          title={formatMessage(MESSAGES.confirmTitle)}
          description={formatMessage(MESSAGES.confirmDescription)}
          confirmLabel={formatMessage(MESSAGES.confirm)}
          tone="destructive"
          onCancel={() => setAsking(false)}
          onConfirm={() => {
            setAsking(false);
            setUnfiltered(true);
          }}
        />
      )}
    </>
  );
}
