import type { ReactNode } from 'react';
import { normalizeRelayUrl } from '#src/core/config/relay-url.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { Button } from '../inputs/button.tsx';
import { addAddress } from '../settings/add-address.ts';
import { SettingsRow } from '../settings/settings-row.tsx';
import { TextListRows } from '../settings/text-list-rows.tsx';
import { RelayRowIdentity } from './relay-row-identity.tsx';

const MESSAGES = messageDescriptorMap({
  empty: { id: 'relayListEditor.empty', defaultMessage: 'No relays configured.' },
  remove: { id: 'relayListEditor.remove', defaultMessage: 'Remove {url}' },
  add: { id: 'relayListEditor.addRelay', defaultMessage: 'Add relay' },
  reset: { id: 'relayListEditor.resetToDefaults', defaultMessage: 'Reset to defaults' },
  invalid: { id: 'relayListEditor.invalidUrl.title', defaultMessage: 'Invalid relay URL' },
  invalidDescription: {
    id: 'relayListEditor.invalidUrl.description',
    defaultMessage: 'Enter a ws:// or wss:// URL.',
  },
  alreadyInList: { id: 'relayListEditor.alreadyInList', defaultMessage: 'Already in the list' },
});
const EXAMPLE = 'wss://relay.example';

export interface RelayListEditorProps {
  readonly relays: readonly string[];
  /** Called with the complete new list. */
  readonly onChange?: (relays: readonly string[]) => void;
  readonly onReset?: () => void;
  /** Shown beside a relay. */
  readonly noteOf?: (url: string) => ReactNode;
  readonly emptyText?: ReactNode;
  readonly readOnly?: boolean;
  readonly disabled?: boolean;
  readonly min?: number;
  readonly max?: number;
  /** Replaces the input when the list is full. */
  readonly maxText?: ReactNode;
}

/** A list of relays as settings rows, with an input to add more. */
export function RelayListEditor({
  relays,
  onChange,
  onReset,
  noteOf,
  emptyText,
  readOnly,
  disabled,
  min = 0,
  max = Infinity,
  maxText,
}: RelayListEditorProps) {
  const { formatMessage } = useAppIntl();
  const add = (text: string) =>
    addAddress(text, {
      addresses: relays,
      normalize: normalizeRelayUrl,
      onAdd: (url) => onChange?.([...relays, url]),
      invalidTitle: formatMessage(MESSAGES.invalid),
      invalidDescription: formatMessage(MESSAGES.invalidDescription),
      duplicateTitle: formatMessage(MESSAGES.alreadyInList),
    });
  return (
    <>
      {readOnly &&
        relays.map((url, at) => (
          <SettingsRow key={url}>
            <div className="flex min-w-0 flex-1 items-center gap-3">
              <RelayRowIdentity url={url} phase={at} />
              {noteOf?.(url)}
            </div>
          </SettingsRow>
        ))}
      {relays.length === 0 && (
        <SettingsRow>
          <p className="text-sm text-muted-foreground">{emptyText ?? formatMessage(MESSAGES.empty)}</p>
        </SettingsRow>
      )}
      {!readOnly && (
        <TextListRows
          isCode
          entries={relays}
          drawEntry={(url) => (
            <>
              <RelayRowIdentity url={url} phase={relays.indexOf(url)} />
              {noteOf?.(url)}
            </>
          )}
          removeLabel={(url) => formatMessage(MESSAGES.remove, { url })}
          onRemove={(url) => onChange?.(relays.filter((other) => other !== url))}
          onAdd={add}
          addLabel={formatMessage(MESSAGES.add)}
          placeholder={EXAMPLE}
          disabled={disabled}
          mayRemove={relays.length > min}
          full={relays.length >= max && <p className="text-sm text-muted-foreground">{maxText}</p>}
        >
          {onReset && (
            <Button size="small" className="justify-self-start" disabled={disabled} onClick={onReset}>
              {formatMessage(MESSAGES.reset)}
            </Button>
          )}
        </TextListRows>
      )}
    </>
  );
}
