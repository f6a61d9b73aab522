import { Fragment, useEffect, useState, type ReactNode } from 'react';
import { isBatteryExempt, requestBatteryExemption } from '#src/core/native/notification-service.ts';
import { formatDateTime } from '#src/core/time-format.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { findNativeTrouble } from './find-native-warning.ts';
import { WarningRow } from './note-card.tsx';
import type { NativeHealth, NativeNotifications } from './native-notifications.ts';
import { NotificationToggleSection } from './notification-toggle.tsx';
import { NotifyAboutSection } from './notify-about-section.tsx';

const MESSAGES = messageDescriptorMap({
  background: { id: 'notificationSettings.background', defaultMessage: 'Background notifications' },
  notifiedWhenClosed: {
    id: 'notificationSettings.notifiedWhenClosed',
    defaultMessage: 'Get notified even when OSTREL is closed.',
  },
  backgroundInfo: {
    id: 'notificationSettings.backgroundInfo',
    defaultMessage: 'OSTREL stays connected in the background to notify you, without Google services.',
  },
  status: { id: 'notificationSettings.status', defaultMessage: 'Status' },
  diagnostics: { id: 'notificationSettings.diagnostics', defaultMessage: 'Notification diagnostics' },
  refresh: { id: 'notificationSettings.refresh', defaultMessage: 'Refresh' },
  batteryLimits: {
    id: 'notificationSettings.batteryLimits',
    defaultMessage: 'Android may stop OSTREL to save battery, and notifications would then come late.',
  },
  disableBattery: { id: 'notificationSettings.disableBattery', defaultMessage: 'Let OSTREL run' },
});

const WARNINGS = messageDescriptorMap({
  appBlocked: {
    id: 'notificationSettings.health.appBlocked',
    defaultMessage: 'Android is blocking OSTREL notifications at the app level.',
  },
  messagesBlocked: {
    id: 'notificationSettings.health.messagesBlocked',
    defaultMessage: "Android's OSTREL message channel is turned off.",
  },
  messagesQuiet: {
    id: 'notificationSettings.health.messagesQuiet',
    defaultMessage:
      "Android's OSTREL message channel is below high priority, so alerts may be silent or have no banner.",
  },
  serviceBlocked: {
    id: 'notificationSettings.health.serviceBlocked',
    defaultMessage:
      'The background-service notification channel is turned off. Android cannot run the background connection without it.',
  },
  stopped: {
    id: 'notificationSettings.health.stopped',
    defaultMessage: 'The background notification service is not running with a complete configuration.',
  },
  staleConfig: {
    id: 'notificationSettings.health.staleConfig',
    defaultMessage: 'The background service has not loaded the latest notification configuration.',
  },
  disconnected: {
    id: 'notificationSettings.health.disconnected',
    defaultMessage: 'The service is running, but none of its relay connections are open.',
  },
  signerUnavailable: {
    id: 'notificationSettings.health.signerUnavailable',
    defaultMessage:
      'The background signer is unavailable, so encrypted DMs and relay authentication can fail while OSTREL is closed.',
  },
  callsBlocked: {
    id: 'notificationSettings.health.callsBlocked',
    defaultMessage: "Android's incoming-call notification channel is turned off.",
  },
  callsQuiet: {
    id: 'notificationSettings.health.callsQuiet',
    defaultMessage: "Android's incoming-call channel is below high priority, so calls may not ring.",
  },
  relayAuth: {
    id: 'notificationSettings.health.relayAuth',
    defaultMessage: 'Some relays refuse the background service, so their messages may not notify you.',
  },
});

const MEND = messageDescriptorMap({
  app: { id: 'notificationSettings.openNotificationSettings', defaultMessage: 'Open notification settings' },
  messages: { id: 'notificationSettings.openNotificationSettings', defaultMessage: 'Open notification settings' },
  calls: { id: 'notificationSettings.openCallSettings', defaultMessage: 'Open call settings' },
  service: { id: 'notificationSettings.openServiceSettings', defaultMessage: 'Open service settings' },
});

const DIAGNOSTICS = messageDescriptorMap({
  serviceConfig: { id: 'notificationSettings.diag.serviceConfig', defaultMessage: 'Service / config' },
  serviceConfigValue: {
    id: 'notificationSettings.diag.serviceConfigValue',
    defaultMessage:
      '{service, select, running {running} other {stopped}} / {config, select, loaded {loaded} stale {stale} other {off}}',
  },
  watches: { id: 'notificationSettings.diag.watches', defaultMessage: 'Watches' },
  watchesValue: {
    id: 'notificationSettings.diag.watchesValue',
    defaultMessage: '{relays} relays · {groups} groups · {dms} DMs · {streams} streams',
  },
  relaySockets: { id: 'notificationSettings.diag.relaySockets', defaultMessage: 'Relay sockets' },
  relaySocketsValue: { id: 'notificationSettings.diag.relaySocketsValue', defaultMessage: '{open}/{total} open' },
  channels: { id: 'notificationSettings.diag.channels', defaultMessage: 'Message / call / service channels' },
  signerAuth: { id: 'notificationSettings.diag.signerAuth', defaultMessage: 'Signer / relay auth' },
  lastConfig: { id: 'notificationSettings.diag.lastConfig', defaultMessage: 'Last config / sign / auth' },
  lastEvent: { id: 'notificationSettings.diag.lastEvent', defaultMessage: 'Last relay event' },
  lastPost: { id: 'notificationSettings.diag.lastPost', defaultMessage: 'Last notification post' },
  active: { id: 'notificationSettings.diag.active', defaultMessage: 'Active notifications' },
  lastError: { id: 'notificationSettings.diag.lastError', defaultMessage: 'Last error' },
  never: { id: 'notificationSettings.diag.never', defaultMessage: 'never' },
  none: { id: 'notificationSettings.diag.none', defaultMessage: 'none' },
});

/** Android's names, by importance. */
const IMPORTANCES = ['blocked', 'min', 'low', 'default', 'high', 'max'];
const channelImportanceName = (importance: number): string => IMPORTANCES[importance] ?? 'n/a';

interface NativeProps {
  readonly native: NativeNotifications;
}

/** For the Android app, whose background service watches the relays itself. */
export function NativeNotificationSection({ native }: NativeProps) {
  const { formatMessage } = useAppIntl();
  const { busy, disable, enable, enabled, prefs, setPrefs } = native;
  return (
    <>
      {enabled && <BatteryCard />}
      <NotificationToggleSection
        title={formatMessage(MESSAGES.background)}
        description={formatMessage(MESSAGES.notifiedWhenClosed)}
        info={formatMessage(MESSAGES.backgroundInfo)}
        enabled={enabled}
        busy={busy}
        // The status below shows what is wrong.
        onToggle={(isOn) => void (isOn ? enable() : disable()).catch(() => {})}
      />
      {enabled && (
        <NotifyAboutSection busy={busy} prefs={prefs} onSetPrefs={(next) => void setPrefs(next).catch(() => {})} />
      )}
      {native.health && <NativeNotificationStatus native={native} health={native.health} />}
    </>
  );
}

function BatteryCard() {
  const { formatMessage } = useAppIntl();
  const [isLimited, setLimited] = useState(false);
  useEffect(() => {
    const check = () => void isBatteryExempt().then((isExempt) => setLimited(!isExempt));
    check();
    // The user answers in a dialog of the system, which hides the page.
    document.addEventListener('visibilitychange', check);
    return () => document.removeEventListener('visibilitychange', check);
  }, []);
  if (!isLimited) return null;
  return (
    <SettingsSection>
      <WarningRow text={formatMessage(MESSAGES.batteryLimits)}>
        <Button size="small" onClick={() => void requestBatteryExemption()}>
          {formatMessage(MESSAGES.disableBattery)}
        </Button>
      </WarningRow>
    </SettingsSection>
  );
}

interface StatusProps extends NativeProps {
  readonly health: NativeHealth;
}

function NativeNotificationStatus({ health, native }: StatusProps) {
  const { formatMessage } = useAppIntl();
  const trouble = findNativeTrouble(health, native.enabled);
  const openSettings = (place: keyof typeof MEND) =>
    void native.openSettings(place === 'app' ? undefined : place).catch(() => {}); // Users can open them themselves.
  return (
    <SettingsSection title={formatMessage(MESSAGES.status)}>
      {trouble && (
        <WarningRow text={formatMessage(WARNINGS[trouble.warning])}>
          {trouble.mendedIn.map((place) => (
            <Button key={place} size="small" onClick={() => openSettings(place)}>
              {formatMessage(MEND[place])}
            </Button>
          ))}
        </WarningRow>
      )}
      <SettingsRow>
        <details className="w-full">
          <summary className="cursor-pointer font-medium">{formatMessage(MESSAGES.diagnostics)}</summary>
          <Diagnostics health={health} />
          <Button size="small" className="mt-3" onClick={() => void native.refreshHealth()}>
            {formatMessage(MESSAGES.refresh)}
          </Button>
        </details>
      </SettingsRow>
    </SettingsSection>
  );
}

function Diagnostics({ health }: Pick<StatusProps, 'health'>) {
  const { formatMessage } = useAppIntl();
  const timeOf = (ms: number | undefined) => (ms ? formatDateTime(ms / 1000) : formatMessage(DIAGNOSTICS.never));
  const timesOf = (...times: readonly (number | undefined)[]) => times.map(timeOf).join(' / ');
  const isFresh = health.configRevision === health.loadedConfigRevision;
  const importances = [health.messageChannelImportance, health.callChannelImportance, health.serviceChannelImportance];
  const lines: readonly (readonly [keyof typeof DIAGNOSTICS, ReactNode])[] = [
    [
      'serviceConfig',
      formatMessage(DIAGNOSTICS.serviceConfigValue, {
        service: health.serviceRunning ? 'running' : 'stopped',
        config: !health.configEnabled ? 'off' : isFresh ? 'loaded' : 'stale',
      }),
    ],
    [
      'watches',
      formatMessage(DIAGNOSTICS.watchesValue, {
        relays: health.relayWatchCount,
        groups: health.groupWatchCount,
        dms: health.dmPeerWatchCount,
        streams: health.tavrineStreamWatchCount,
      }),
    ],
    [
      'relaySockets',
      formatMessage(DIAGNOSTICS.relaySocketsValue, { open: health.socketOpenCount, total: health.socketTotalCount }),
    ],
    ['channels', importances.map(channelImportanceName).join(' / ')],
    ['signerAuth', `${health.signerStatus} / ${health.authStatus}`],
    ['lastConfig', timesOf(health.lastConfigAt, health.lastSignAt, health.lastAuthAt)],
    ['lastEvent', timeOf(health.lastEventAt)],
    ['lastPost', timeOf(health.lastPresentedAt)],
    ['active', health.activeNotificationCount],
    [
      'lastError',
      health.lastError ? `${health.lastError} · ${timeOf(health.lastErrorAt)}` : formatMessage(DIAGNOSTICS.none),
    ],
  ];
  return (
    <dl className="mt-2 grid grid-cols-[auto_1fr] gap-x-4 gap-y-1 text-sm">
      {lines.map(([label, value]) => (
        <Fragment key={label}>
          <dt className="text-muted-foreground">{formatMessage(DIAGNOSTICS[label])}</dt>
          <dd className="min-w-0 text-end wrap-anywhere">{value}</dd>
        </Fragment>
      ))}
    </dl>
  );
}
