import { getBuildPowDifficulty } from '#src/accounts/signers/pow-difficulty.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { usePublishedEntries } from './use-published-entries.ts';

const CONNECT = messageDescriptorMap({
  title: { id: 'relaysSettings.advanced', defaultMessage: 'Advanced' },
  label: { id: 'relaysSettings.connectTo', defaultMessage: 'Connect to' },
  info: {
    id: 'relaysSettings.connectToInfo',
    defaultMessage:
      'Which relays OSTREL reads and writes your account data on: the Home list above, the relay list you published for other apps, or both.',
  },
  infoUnpublished: {
    id: 'relaysSettings.connectToInfoUnpublished',
    defaultMessage:
      'Which relays OSTREL reads and writes your account data on. Publish a relay list under Home to choose it here.',
  },
  none: { id: 'relaysSettings.none', defaultMessage: 'None' },
});
const MODES = messageDescriptorMap({
  home: { id: 'relaysSettings.homeRelays', defaultMessage: 'Home relays' },
  published: { id: 'relaysSettings.publishedList', defaultMessage: 'Published relay list' },
  both: { id: 'relaysSettings.both', defaultMessage: 'Both' },
});

const POW = messageDescriptorMap({
  label: { id: 'relaysSettings.proofOfWork', defaultMessage: 'Proof of work' },
  info: {
    id: 'relaysSettings.proofOfWorkInfo',
    defaultMessage:
      'Work this device does before sending anything, so relays that ask for it accept your posts and messages (NIP-13). Each extra bit doubles how long that takes.',
  },
  default: {
    id: 'relaysSettings.proofOfWorkDefault',
    defaultMessage: 'Default ({bits, plural, =0 {off} one {# bit} other {# bits}})',
  },
  off: { id: 'relaysSettings.proofOfWorkOff', defaultMessage: 'Off' },
  bits: { id: 'relaysSettings.proofOfWorkBits', defaultMessage: '{bits, plural, one {# bit} other {# bits}}' },
});
const DEFAULT_POW = 'default';
const POW_CHOICES = [0, 4, 8, 12, 16, 20];

/** The relays that the account uses, and the proof of work for its events. */
export function AdvancedRelaySettings() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const { useAppRelays, useUserRelays, powDifficulty } = useSettings([
    'useAppRelays',
    'useUserRelays',
    'powDifficulty',
  ]);
  const hasPublished = usePublishedEntries().length > 0;
  const mode = useAppRelays ? (useUserRelays ? 'both' : 'home') : useUserRelays ? 'published' : '';
  return (
    <SettingsSection title={formatMessage(CONNECT.title)}>
      <SelectRow
        stack
        label={formatMessage(CONNECT.label)}
        info={formatMessage(hasPublished ? CONNECT.info : CONNECT.infoUnpublished)}
        value={mode}
        placeholder={formatMessage(CONNECT.none)}
        options={(['home', 'published', 'both'] as const).map((value) => ({
          value,
          label: formatMessage(MODES[value]),
          disabled: value !== 'home' && !hasPublished,
        }))}
        onValueChange={(next) =>
          updateConfig((current) => ({
            ...current,
            useAppRelays: next !== 'published',
            useUserRelays: next !== 'home',
          }))
        }
      />
      <SelectRow
        stack
        label={formatMessage(POW.label)}
        info={formatMessage(POW.info)}
        value={powDifficulty === undefined ? DEFAULT_POW : String(powDifficulty)}
        options={[
          { value: DEFAULT_POW, label: formatMessage(POW.default, { bits: getBuildPowDifficulty() }) },
          ...POW_CHOICES.map((bits) => ({
            value: String(bits),
            label: formatMessage(bits === 0 ? POW.off : POW.bits, { bits }),
          })),
        ]}
        onValueChange={(next) =>
          updateConfig((current) => ({
            ...current,
            powDifficulty: next === DEFAULT_POW ? undefined : Number(next),
          }))
        }
      />
    </SettingsSection>
  );
}
