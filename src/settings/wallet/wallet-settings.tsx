import { Check, Circle, X } from 'lucide-react';
import { useContext, useState, type FormEvent } from 'react';
import { PaymentMethodIcon } from '#src/accounts/lists/payments/payment-method-icon.tsx';
import { PAYMENT_TARGET_TYPES } from '#src/accounts/lists/payments/payment-types.ts';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSettings } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { PillTabs } from '#src/shell/ui/inputs/pill-tabs.tsx';
import { SelectRow } from '#src/shell/ui/settings/select-row.tsx';
import { SettingsSearchContext } from '#src/shell/ui/settings/settings-contexts.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { SettingSwitchRow } from '#src/shell/ui/settings/switch-row.tsx';
import { toast, toastFailure } from '#src/shell/ui/toasts/toast.ts';
import { useWalletChanges, useWalletConnections } from '#src/wallet/connections/use-wallet.ts';
import { nwcWalletPubkey } from '#src/wallet/connections/wallet-uri.ts';
import { findWebLn } from '#src/wallet/payments/browser-wallet.ts';
import { CURRENCY_TABS } from './currency-tabs.tsx';
import { ExplorerSection } from './explorer-section.tsx';

const TEXTS = messageDescriptorMap({
  enable: { id: 'walletSettings.enable', defaultMessage: 'Enable zaps & wallet' },
  enableDescription: {
    id: 'walletSettings.enableDescription',
    defaultMessage: 'Show zap buttons, the wallet dialog, and wallet settings. Synced across devices.',
  },
  connectTitle: { id: 'walletSettings.connectTitle', defaultMessage: 'Connect a wallet (NWC)' },
  connectInfo: {
    id: 'walletSettings.connectInfo',
    defaultMessage:
      'Paste a Nostr Wallet Connect string from your wallet (Alby Hub, Coinos, Primal, lnbits…). It authorizes payments, so it stays on this device and is never synced.',
  },
  connectionString: { id: 'walletSettings.connectionString', defaultMessage: 'Connection string' },
  namePlaceholder: { id: 'walletSettings.namePlaceholder', defaultMessage: 'Name (optional)' },
  connect: { id: 'walletSettings.connect', defaultMessage: 'Connect' },
  connected: { id: 'walletSettings.connected', defaultMessage: 'Wallet connected' },
  connectFailed: { id: 'walletSettings.connectFailed', defaultMessage: "Couldn't connect wallet" },
  active: { id: 'walletSettings.active', defaultMessage: 'active' },
  walletService: { id: 'walletSettings.walletService', defaultMessage: 'Wallet service {id}…' },
  unknown: { id: 'walletSettings.unknown', defaultMessage: 'unknown' },
  useWallet: { id: 'walletSettings.useWallet', defaultMessage: 'Use this wallet' },
  activeWallet: { id: 'walletSettings.activeWallet', defaultMessage: 'Active wallet' },
  removeWallet: { id: 'walletSettings.removeWallet', defaultMessage: 'Remove wallet' },
  notChanged: { id: 'walletSettings.notChanged', defaultMessage: "Your wallets couldn't be changed" },
  webln: { id: 'walletSettings.webln', defaultMessage: 'Browser wallet (WebLN)' },
  weblnAvailable: {
    id: 'walletSettings.weblnAvailable',
    defaultMessage: "A WebLN extension is available; it's used when no NWC wallet is active.",
  },
  weblnMissing: { id: 'walletSettings.weblnMissing', defaultMessage: 'No WebLN extension detected in this browser.' },
  detected: { id: 'walletSettings.detected', defaultMessage: 'Detected' },
  notDetected: { id: 'walletSettings.notDetected', defaultMessage: 'Not detected' },
  displayAmounts: { id: 'walletSettings.displayAmounts', defaultMessage: 'Display amounts in' },
  displayAmountsDescription: {
    id: 'walletSettings.displayAmountsDescription',
    defaultMessage: 'The unit for zaps, fees and totals.',
  },
  defaultMethod: { id: 'walletSettings.defaultMethod', defaultMessage: 'Default payment method' },
  defaultMethodDescription: {
    id: 'walletSettings.defaultMethodDescription',
    defaultMessage: 'The method the zap dialog opens with.',
  },
});

const SHOWN_KEY_DIGITS = 12;
const METHODS = PAYMENT_TARGET_TYPES.map((method) => ({
  value: method.type,
  label: method.label,
  icon: <PaymentMethodIcon method={method} className="size-4" />,
}));

/** The account's payment method, and the currency in which amounts are shown. */
export function WalletSettings() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const { currencyDisplay, defaultZapMethod, zapsEnabled } = useSettings([
    'currencyDisplay',
    'defaultZapMethod',
    'zapsEnabled',
  ]);
  const isSearch = useContext(SettingsSearchContext);
  return (
    <>
      <SettingsSection>
        <SettingSwitchRow
          setting="zapsEnabled"
          label={formatMessage(TEXTS.enable)}
          description={formatMessage(TEXTS.enableDescription)}
        />
      </SettingsSection>
      {(zapsEnabled || isSearch) && (
        <>
          <Wallets />
          <SettingsSection>
            <SettingsRow
              label={formatMessage(TEXTS.displayAmounts)}
              description={formatMessage(TEXTS.displayAmountsDescription)}
            >
              <PillTabs
                tabs={CURRENCY_TABS}
                labels="always"
                value={currencyDisplay}
                onChange={(currency) => updateConfig((current) => ({ ...current, currencyDisplay: currency }))}
              />
            </SettingsRow>
            <SelectRow
              stack
              label={formatMessage(TEXTS.defaultMethod)}
              description={formatMessage(TEXTS.defaultMethodDescription)}
              options={METHODS}
              value={defaultZapMethod}
              onValueChange={(method) => updateConfig((current) => ({ ...current, defaultZapMethod: method }))}
            />
          </SettingsSection>
          <ExplorerSection />
        </>
      )}
    </>
  );
}

function Wallets() {
  const { formatMessage } = useAppIntl();
  const { activeConnection, connections } = useWalletConnections();
  const { activate, remove } = useWalletChanges();
  const onError = (error: unknown) => toastFailure(formatMessage(TEXTS.notChanged), error);
  const hasWebLn = findWebLn() !== undefined;
  return (
    <SettingsSection title={formatMessage(TEXTS.connectTitle)} info={formatMessage(TEXTS.connectInfo)}>
      <ConnectRow />
      {connections.map((connection) => {
        const { alias, connectionString } = connection;
        const isActive = connection === activeConnection;
        const id = nwcWalletPubkey(connectionString)?.slice(0, SHOWN_KEY_DIGITS) ?? formatMessage(TEXTS.unknown);
        return (
          <SettingsRow
            key={connectionString}
            label={
              <>
                {alias}
                {isActive && <span className="ms-2 text-sm text-success">{formatMessage(TEXTS.active)}</span>}
              </>
            }
            description={formatMessage(TEXTS.walletService, { id })}
          >
            <IconButton
              label={formatMessage(isActive ? TEXTS.activeWallet : TEXTS.useWallet)}
              disabled={isActive}
              onClick={() => activate.mutate(connectionString, { onError })}
            >
              {isActive ? <Check aria-hidden /> : <Circle aria-hidden />}
            </IconButton>
            <IconButton
              label={formatMessage(TEXTS.removeWallet)}
              onClick={() => remove.mutate(connectionString, { onError })}
            >
              <X aria-hidden />
            </IconButton>
          </SettingsRow>
        );
      })}
      <SettingsRow
        label={formatMessage(TEXTS.webln)}
        description={formatMessage(hasWebLn ? TEXTS.weblnAvailable : TEXTS.weblnMissing)}
        value={formatMessage(hasWebLn ? TEXTS.detected : TEXTS.notDetected)}
      />
    </SettingsSection>
  );
}

function ConnectRow() {
  const { formatMessage } = useAppIntl();
  const { add } = useWalletChanges();
  const [connectionString, setConnectionString] = useState('');
  const [alias, setAlias] = useState('');
  const connect = (event: FormEvent) => {
    event.preventDefault();
    if (!connectionString.trim() || add.isPending) return;
    add.mutate(
      { alias, connectionString },
      {
        onSuccess: () => {
          setConnectionString('');
          setAlias('');
          toast({ title: formatMessage(TEXTS.connected), variant: 'success' });
        },
        onError: (error) => toastFailure(formatMessage(TEXTS.connectFailed), error),
      },
    );
  };
  return (
    <SettingsRow>
      <form className="grid flex-1 gap-2" onSubmit={connect}>
        <Input
          type="password"
          value={connectionString}
          placeholder="nostr+walletconnect://…"
          aria-label={formatMessage(TEXTS.connectionString)}
          autoComplete="off"
          spellCheck={false}
          className="font-mono md:text-sm"
          onChange={(event) => setConnectionString(event.currentTarget.value)}
        />
        <div className="flex gap-2">
          <Input
            value={alias}
            placeholder={formatMessage(TEXTS.namePlaceholder)}
            aria-label={formatMessage(TEXTS.namePlaceholder)}
            autoComplete="off"
            className="min-w-0 flex-1"
            onChange={(event) => setAlias(event.currentTarget.value)}
          />
          <Button
            type="submit"
            variant="primary"
            className="h-10 touch:h-11"
            busy={add.isPending}
            disabled={!connectionString.trim()}
          >
            {formatMessage(TEXTS.connect)}
          </Button>
        </div>
      </form>
    </SettingsRow>
  );
}
