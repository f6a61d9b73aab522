import { useState, type FormEvent } from 'react';
import { useSetting } from '#src/core/config/use-setting.ts';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import type { RelayUrl } from '#src/core/contracts/ids.ts';
import type { RelaySetPublishResult } from '#src/core/publish/publish-to-relay-set.ts';
import type { RelayListDiscovery, RelayListEntry } from '#src/core/relay/relay-list.ts';
import { lazyModule } from '#src/core/waves.ts';
import { AppMessage } from '#src/i18n/app-message.tsx';
import { COMMON_MESSAGES } from '#src/i18n/common-messages.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Input } from '#src/shell/ui/inputs/input.tsx';
import { RelayListEditor } from '#src/shell/ui/relays/relay-list-editor.tsx';
import { SettingsInfo } from '#src/shell/ui/settings/settings-info.tsx';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { isStaleChunkError } from '#src/shell/ui/parts/stale-build.ts';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { toast } from '#src/shell/ui/toasts/toast.ts';
import { useSetupAction } from '../sync/use-setup-access.ts';
import { stripRelayScheme } from './setup-list-row.tsx';
import { usePublishedEntries } from './use-published-entries.ts';

const MESSAGES = messageDescriptorMap({
  emptyText: { id: 'relayBootstrapForm.emptyText', defaultMessage: 'Add at least one relay before saving.' },
  keepOne: {
    id: 'relayBootstrapForm.keepOne',
    defaultMessage: 'Keep at least one relay so your account can be found on your other devices.',
  },
  relayAddress: { id: 'relayBootstrapForm.relayAddress', defaultMessage: 'Relay address' },
  whatIsRelay: { id: 'relayBootstrapForm.whatIsRelay', defaultMessage: 'What is a relay address?' },
  relayHelp: {
    id: 'relayBootstrapForm.relayHelp',
    defaultMessage:
      "A relay is a server that stores your account's data. If you've used OSTREL or another Nostr app before, enter a relay you used. It looks like {example}. Not sure? You can skip this; OSTREL still works with its built-in relays.",
  },
  useThisRelay: { id: 'relayBootstrapForm.useThisRelay', defaultMessage: 'Use this relay' },
  lookUp: { id: 'relayBootstrapForm.lookUp', defaultMessage: 'Look up my setup' },
  looking: { id: 'relayBootstrapForm.looking', defaultMessage: 'Looking…' },
  useAppRelays: { id: 'relayBootstrapForm.useAppRelays', defaultMessage: "Use this app's relays" },
  appRelaysHelp: {
    id: 'relayBootstrapForm.appRelaysHelp',
    defaultMessage:
      "Checks for an existing setup first; if there is none, saves {relays} as your account's home so your servers and settings follow you to your other devices.",
  },
});

const OUTCOMES = messageDescriptorMap({
  setupFound: { id: 'relayBootstrapForm.setupFound', defaultMessage: 'Setup found' },
  restored: {
    id: 'relayBootstrapForm.restored',
    defaultMessage: 'Restored {count} {count, plural, one {relay} other {relays}} for your account.',
  },
  savedTitle: { id: 'relayBootstrapForm.savedTitle', defaultMessage: 'Saved' },
  saved: {
    id: 'relayBootstrapForm.saved',
    defaultMessage: 'Saved on {accepted} {accepted, plural, one {relay} other {relays}}.',
  },
  savedPartial: {
    id: 'relayBootstrapForm.savedPartial',
    defaultMessage: "Saved on {accepted} {accepted, plural, one {relay} other {relays}}; {rejected} didn't accept it.",
  },
  enterWss: { id: 'relayBootstrapForm.enterWss', defaultMessage: 'Enter a relay address that starts with wss://.' },
  unconfirmedRelay: {
    id: 'relayBootstrapForm.unconfirmedRelay',
    defaultMessage:
      "Couldn't reach enough relays to confirm your account has no saved setup yet. Check the address and try again.",
  },
  unconfirmedAppRelays: {
    id: 'relayBootstrapForm.unconfirmedAppRelays',
    defaultMessage:
      "Couldn't reach enough relays to confirm your account has no saved setup yet. Try again, or look up a relay you've used before.",
  },
  lookupFailed: { id: 'relayBootstrapForm.lookupFailed', defaultMessage: "Couldn't look that up. Try again." },
  couldNotSave: { id: 'relayBootstrapForm.couldNotSave', defaultMessage: "Couldn't save. Try again." },
});

const EXAMPLE = 'wss://relay.example';
const loadRelayList = lazyModule('elsewhere', () => import('../sync/relay-list.ts'));

/** Edits the account's published relay list. If none is known, first looks for one before it saves a new list. */
export function RelayBootstrapForm() {
  return usePublishedEntries().length > 0 ? <PublishedListEditor /> : <FirstListForm />;
}

function PublishedListEditor() {
  const { formatMessage } = useAppIntl();
  const entries = usePublishedEntries();
  const [edited, setEdited] = useState<{ readonly of: typeof entries; readonly urls: readonly string[] }>();
  const { error, isBusy, run, save, setError } = useRelayListSteps();
  // A different list from another device replaces what was edited here. Loading the same list again doesn't.
  const isCurrent = edited && JSON.stringify(edited.of) === JSON.stringify(entries);
  const urls = isCurrent ? edited.urls : entries.map(({ url }) => url);
  const saveEdited = () =>
    run(OUTCOMES.couldNotSave, async () => {
      if (urls.length === 0) return formatMessage(MESSAGES.keepOne);
      return save(urls.map((url) => entries.find((entry) => entry.url === url) ?? { url, read: true, write: true }));
    });
  return (
    <>
      <RelayListEditor
        relays={urls}
        onChange={(next) => {
          setEdited({ of: entries, urls: next });
          setError(undefined);
        }}
        emptyText={formatMessage(MESSAGES.emptyText)}
        disabled={isBusy}
      />
      <SettingsRow>
        <div className="grid flex-1 gap-2">
          {error && <ErrorLine>{error}</ErrorLine>}
          <Button variant="primary" busy={isBusy} disabled={urls.length === 0} onClick={() => void saveEdited()}>
            {formatMessage(isBusy ? COMMON_MESSAGES.saving : COMMON_MESSAGES.save)}
          </Button>
        </div>
      </SettingsRow>
    </>
  );
}

function FirstListForm() {
  const { formatMessage } = useAppIntl();
  const appRelays = useSetting('appRelays');
  const [address, setAddress] = useState('');
  /** A relay that has no setup of the account, and could become its new home. */
  const [candidate, setCandidate] = useState<RelayUrl>();
  const { error, isBusy, lookUp, run, saveFirst, setError } = useRelayListSteps();

  const submit = (event: FormEvent) => {
    event.preventDefault();
    if (candidate) void run(OUTCOMES.couldNotSave, () => saveFirst([candidate]));
    else {
      void run(OUTCOMES.lookupFailed, async () => {
        const url = normalizeRelayUrl(address);
        if (!url) return formatMessage(OUTCOMES.enterWss);
        const found = await lookUp([url, ...appRelays]);
        if (found === 'unconfirmed') return formatMessage(OUTCOMES.unconfirmedRelay);
        if (found === 'none') setCandidate(url);
        return undefined;
      });
    }
  };
  const startOnAppRelays = () =>
    run(OUTCOMES.lookupFailed, async () => {
      setCandidate(undefined);
      const found = await lookUp(appRelays);
      if (found === 'unconfirmed') return formatMessage(OUTCOMES.unconfirmedAppRelays);
      return found === 'none' ? saveFirst(appRelays) : undefined;
    });
  return (
    <SettingsRow>
      <form className="grid min-w-0 flex-1 gap-2" onSubmit={submit}>
        <div className="flex items-center gap-1">
          <label htmlFor="relay-address" className="font-medium">
            {formatMessage(MESSAGES.relayAddress)}
          </label>
          <SettingsInfo label={formatMessage(MESSAGES.whatIsRelay)}>
            {formatMessage(MESSAGES.relayHelp, { example: <code className="font-mono">{EXAMPLE}</code> })}
          </SettingsInfo>
        </div>
        <Input
          id="relay-address"
          value={address}
          readOnly={isBusy}
          onChange={(event) => {
            setAddress(event.currentTarget.value);
            setCandidate(undefined);
            setError(undefined);
          }}
          placeholder={EXAMPLE}
          autoComplete="off"
          autoCapitalize="none"
          autoCorrect="off"
          spellCheck={false}
          className="font-mono md:text-sm"
        />
        {candidate && (
          <p role="status" className="text-sm text-muted-foreground">
            <AppMessage
              id="relayBootstrapForm.notFound"
              defaultMessage="We didn't find a saved setup on that relay. You can start fresh here. OSTREL will remember <b>{relay}</b> as your account's home so your servers and settings follow you to your other devices. Nothing is saved until you confirm."
              values={{
                relay: stripRelayScheme(candidate),
                b: (parts) => <b className="text-foreground">{parts}</b>,
              }}
            />
          </p>
        )}
        {error && <ErrorLine>{error}</ErrorLine>}
        <Button type="submit" variant="primary" busy={isBusy} disabled={!address.trim()}>
          {formatMessage(candidate ? MESSAGES.useThisRelay : isBusy ? MESSAGES.looking : MESSAGES.lookUp)}
        </Button>
        {appRelays.length > 0 && (
          <>
            <Button disabled={isBusy} onClick={() => void startOnAppRelays()}>
              {formatMessage(MESSAGES.useAppRelays)}
            </Button>
            <p className="text-sm text-muted-foreground">
              {formatMessage(MESSAGES.appRelaysHelp, {
                relays: <span className="font-mono">{appRelays.map(stripRelayScheme).join(', ')}</span>,
              })}
            </p>
          </>
        )}
      </form>
    </SettingsRow>
  );
}

const NOT_LOGGED_IN = { id: 'useNip65RelaySetup.notLoggedIn', defaultMessage: 'User is not logged in' };

/** The network requests of the forms, with their status. Each step resolves to an error message, or undefined. */
function useRelayListSteps() {
  const { formatMessage } = useAppIntl();
  const act = useSetupAction(NOT_LOGGED_IN);
  const [isBusy, setIsBusy] = useState(false);
  const [error, setError] = useState<string>();

  const run = async (failure: (typeof OUTCOMES)[keyof typeof OUTCOMES], step: () => Promise<string | undefined>) => {
    if (isBusy) return;
    setIsBusy(true);
    setError(undefined);
    try {
      setError(await step());
    } catch (reason) {
      setError(
        isStaleChunkError(reason)
          ? formatMessage(COMMON_MESSAGES.notLoaded)
          : (reason as Error).message || formatMessage(failure),
      );
    } finally {
      setIsBusy(false);
    }
  };

  const toastFound = ({ relays }: RelayListDiscovery) =>
    toast({
      title: formatMessage(OUTCOMES.setupFound),
      description: formatMessage(OUTCOMES.restored, { count: relays.length }),
    });
  const toastSaved = ({ accepted, rejected }: RelaySetPublishResult) =>
    toast({
      title: formatMessage(OUTCOMES.savedTitle),
      description: formatMessage(rejected.length > 0 ? OUTCOMES.savedPartial : OUTCOMES.saved, {
        accepted: accepted.length,
        rejected: rejected.length,
      }),
    });

  const save = (entries: readonly { readonly url: string; readonly read: boolean; readonly write: boolean }[]) =>
    act(async (access) => {
      const { publishRelayList } = await loadRelayList();
      toastSaved(await publishRelayList(access, entries as readonly RelayListEntry[]));
      return undefined;
    });
  return {
    isBusy,
    error,
    setError,
    run,
    save,
    /** If a list has appeared meanwhile, it is used instead. */
    saveFirst: async (urls: readonly string[]) => {
      const { ExistingRelayListError } = await loadRelayList();
      try {
        return await save(urls.map((url) => ({ url, read: true, write: true })));
      } catch (reason) {
        if (!(reason instanceof ExistingRelayListError)) throw reason;
        await adopt(reason.discovery);
        return undefined;
      }
    },
    /** Adopts the account's list if there is one. To conclude that there is none, these relays must have answered. */
    lookUp: (relays: readonly string[]): Promise<'found' | 'none' | 'unconfirmed'> =>
      act(async (access) => {
        const { confirmsAbsence, findRelayListOn } = await loadRelayList();
        const { answered, discovery } = await findRelayListOn(access, relays);
        if (!discovery) return confirmsAbsence(answered, relays) ? 'none' : 'unconfirmed';
        await adopt(discovery);
        return 'found';
      }),
  };

  async function adopt(discovery: RelayListDiscovery): Promise<void> {
    const { adoptRelayList } = await loadRelayList();
    await act(async ({ settings }) => adoptRelayList(settings, discovery));
    toastFound(discovery);
  }
}
