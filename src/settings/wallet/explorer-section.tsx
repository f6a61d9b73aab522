import { ArrowDown, ArrowUp } from 'lucide-react';
import { useContext, useState } from 'react';
import {
  clearEsploraApis,
  DEFAULT_ESPLORA_APIS,
  getEsploraApis,
  setEsploraApis,
} from '#src/accounts/lists/payments/esplora-apis.ts';
import { CurrentUserContext } from '#src/core/publish/current-user-context.ts';
import { parseUrl } from '#src/core/urls/parse-url.ts';
import { withoutTrailing } from '#src/core/without-trailing.ts';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { SettingsSection } from '#src/shell/ui/settings/settings-section.tsx';
import { TextListRows } from '#src/shell/ui/settings/text-list-rows.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';

const TEXTS = messageDescriptorMap({
  explorers: { id: 'walletSettings.explorers', defaultMessage: 'Bitcoin explorers (Esplora)' },
  explorersInfo: {
    id: 'walletSettings.explorersInfo',
    defaultMessage:
      'Blockchain data sources for on-chain zaps (UTXOs, fees, broadcast). Tried in order; the first that responds is used. Stays on this device only.',
  },
  primary: { id: 'walletSettings.primary', defaultMessage: 'Primary' },
  fallback: { id: 'walletSettings.fallback', defaultMessage: 'Fallback {index}' },
  moveUp: { id: 'walletSettings.moveUp', defaultMessage: 'Move up' },
  moveDown: { id: 'walletSettings.moveDown', defaultMessage: 'Move down' },
  add: { id: 'walletSettings.addExplorer', defaultMessage: 'Add an explorer' },
  alreadyListed: { id: 'walletSettings.alreadyListed', defaultMessage: 'Already in the list' },
  restoreDefaults: { id: 'walletSettings.restoreDefaults', defaultMessage: 'Restore defaults' },
});

const EXAMPLE = 'https://explorer.example/api';

/** Lets the user choose the services that are queried for Bitcoin data, and their order. */
export function ExplorerSection() {
  const { formatMessage } = useAppIntl();
  const pubkey = useContext(CurrentUserContext).user?.pubkey;
  const [apis, setApis] = useState(() => getEsploraApis(pubkey));
  const change = (next: readonly string[]) => {
    const clean = next.map((api) => withoutTrailing(api.trim(), '/'));
    if (pubkey) setEsploraApis(pubkey, clean);
    setApis(clean);
  };
  const restore = () => {
    if (pubkey) clearEsploraApis(pubkey);
    setApis(DEFAULT_ESPLORA_APIS);
  };
  const swap = (at: number, other: number) =>
    change(apis.map((api, index) => apis[index === at ? other : index === other ? at : index] ?? api));
  const add = (text: string): boolean => {
    const typed = withoutTrailing(text.trim(), '/');
    const api = /^https?:\/\//i.test(typed) ? typed : `https://${typed}`;
    if (!parseUrl(api)) return false;
    if (apis.includes(api)) {
      toast({ title: formatMessage(TEXTS.alreadyListed) });
      return false;
    }
    change([...apis, api]);
    return true;
  };
  const drawEntry = (api: string) => {
    const at = apis.indexOf(api);
    return (
      <>
        <span className="grid min-w-0 flex-1">
          <span className="text-sm text-muted-foreground">
            {at === 0 ? formatMessage(TEXTS.primary) : formatMessage(TEXTS.fallback, { index: at })}
          </span>
          <span className="truncate font-mono text-sm" data-tip={api}>
            {api}
          </span>
        </span>
        <IconButton label={formatMessage(TEXTS.moveUp)} disabled={at === 0} onClick={() => swap(at, at - 1)}>
          <ArrowUp aria-hidden />
        </IconButton>
        <IconButton
          label={formatMessage(TEXTS.moveDown)}
          disabled={at === apis.length - 1}
          onClick={() => swap(at, at + 1)}
        >
          <ArrowDown aria-hidden />
        </IconButton>
      </>
    );
  };
  return (
    <SettingsSection title={formatMessage(TEXTS.explorers)} info={formatMessage(TEXTS.explorersInfo)}>
      <TextListRows
        entries={apis}
        drawEntry={drawEntry}
        removeLabel={() => formatMessage(COMMON_MESSAGES.remove)}
        mayRemove={apis.length > 1 || DEFAULT_ESPLORA_APIS.length === 0}
        onRemove={(api) => change(apis.filter((each) => each !== api))}
        onAdd={add}
        addLabel={formatMessage(TEXTS.add)}
        placeholder={DEFAULT_ESPLORA_APIS[0] ?? EXAMPLE}
        isCode
      >
        {DEFAULT_ESPLORA_APIS.length > 0 && (
          <Button size="small" className="justify-self-start" onClick={restore}>
            {formatMessage(TEXTS.restoreDefaults)}
          </Button>
        )}
      </TextListRows>
    </SettingsSection>
  );
}
