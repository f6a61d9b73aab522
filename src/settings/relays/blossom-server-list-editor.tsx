import { ArrowUpToLine } from 'lucide-react';
import { normalizeBlossomServerUrl } from '#src/core/media/media-servers.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Pill } from '#src/shell/ui/status/pill.tsx';
import { LatencyText, RelayLed } from '#src/shell/ui/relays/relay-led.tsx';
import { addAddress } from '#src/shell/ui/settings/add-address.ts';
import { SettingsRow } from '#src/shell/ui/settings/settings-row.tsx';
import { TextListRows } from '#src/shell/ui/settings/text-list-rows.tsx';
import { MediaServerLabel } from './media-server-label.tsx';
import { useMediaServerReachability } from './use-media-server-reachability.ts';

const MESSAGES = messageDescriptorMap({
  empty: { id: 'blossomServerListEditor.empty', defaultMessage: 'No media servers configured.' },
  default: { id: 'blossomServerListEditor.default', defaultMessage: 'Default' },
  primary: { id: 'blossomServerListEditor.primary', defaultMessage: 'Primary' },
  makePrimaryLabel: { id: 'blossomServerListEditor.makePrimaryLabel', defaultMessage: 'Make {url} primary' },
  remove: { id: 'blossomServerListEditor.remove', defaultMessage: 'Remove {url}' },
  add: { id: 'blossomServerListEditor.addLabel', defaultMessage: 'Add media server' },
  reset: { id: 'blossomServerListEditor.reset', defaultMessage: 'Reset to defaults' },
  invalid: { id: 'blossomServerListEditor.invalidTitle', defaultMessage: 'Invalid server URL' },
  invalidDescription: { id: 'blossomServerListEditor.invalidDescription', defaultMessage: 'Enter an https:// URL.' },
  duplicate: { id: 'blossomServerListEditor.duplicate', defaultMessage: 'Already in the list' },
});
const EXAMPLE = 'https://media.example/';

export interface BlossomServerListEditorProps {
  readonly servers: readonly string[];
  /** Called with the complete new list. */
  readonly onChange: (servers: readonly string[]) => void;
  readonly onReset: () => void;
  /** The server to which links to uploads point. */
  readonly primary: string | undefined;
  /** Whether these are the app's defaults instead of the account's own list. */
  readonly areDefaults: boolean;
}

/** An ordered list of media servers, as rows of a panel. */
export function BlossomServerListEditor({
  servers,
  onChange,
  onReset,
  primary,
  areDefaults,
}: BlossomServerListEditorProps) {
  const { formatMessage } = useAppIntl();
  const without = (url: string) => servers.filter((other) => other !== url);
  const add = (text: string) =>
    addAddress(text, {
      addresses: servers,
      normalize: normalizeBlossomServerUrl,
      onAdd: (url) => onChange([...servers, url]),
      invalidTitle: formatMessage(MESSAGES.invalid),
      invalidDescription: formatMessage(MESSAGES.invalidDescription),
      duplicateTitle: formatMessage(MESSAGES.duplicate),
    });
  return (
    <>
      {servers.length === 0 && (
        <SettingsRow>
          <p className="text-sm text-muted-foreground">{formatMessage(MESSAGES.empty)}</p>
        </SettingsRow>
      )}
      <TextListRows
        isCode
        entries={servers}
        drawEntry={(url) => (
          <>
            <MediaServer url={url} />
            <span className="ms-auto flex flex-none items-center gap-1">
              {areDefaults && <Pill>{formatMessage(MESSAGES.default)}</Pill>}
              {url === primary ? (
                <Pill>{formatMessage(MESSAGES.primary)}</Pill>
              ) : (
                <IconButton
                  label={formatMessage(MESSAGES.makePrimaryLabel, { url })}
                  onClick={() => onChange([url, ...without(url)])}
                >
                  <ArrowUpToLine />
                </IconButton>
              )}
            </span>
          </>
        )}
        removeLabel={(url) => formatMessage(MESSAGES.remove, { url })}
        onRemove={(url) => onChange(without(url))}
        onAdd={add}
        addLabel={formatMessage(MESSAGES.add)}
        placeholder={EXAMPLE}
      >
        <Button size="small" className="justify-self-start" onClick={onReset}>
          {formatMessage(MESSAGES.reset)}
        </Button>
      </TextListRows>
    </>
  );
}

function MediaServer({ url }: { readonly url: string }) {
  const liveness = useMediaServerReachability(url);
  return (
    <MediaServerLabel
      url={url}
      light={<RelayLed {...liveness} noun="server" />}
      latency={<LatencyText {...liveness} />}
    />
  );
}
