import { bytesToHex, randomBytes } from '@noble/hashes/utils.js';
import { BookOpen, Pencil, Trash2 } from 'lucide-react';
import { useId, useState } from 'react';
import { useAppContext } from '#src/core/config/app-context.ts';
import { useSetting } from '#src/core/config/use-setting.ts';
import { messageDescriptorMap } from '#src/i18n/message-descriptor.ts';
import { useAppIntl } from '#src/i18n/use-app-intl.ts';
import { parseRoutePath } from '#src/shell/routes/route-path.ts';
import { useLocation } from '#src/shell/routes/router.tsx';
import { Button } from '#src/shell/ui/inputs/button.tsx';
import { Checkbox } from '#src/shell/ui/inputs/checkbox.tsx';
import { IconButton } from '#src/shell/ui/inputs/icon-button.tsx';
import { Input, Textarea } from '#src/shell/ui/inputs/input.tsx';
import { Label } from '#src/shell/ui/inputs/label.tsx';
import { SearchField } from '#src/shell/ui/inputs/search-field.tsx';
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '#src/shell/ui/inputs/select.tsx';
import { ChromeDialogContent, ChromeDialogFooter, ChromeDialogHeader, Dialog } from '#src/shell/ui/overlays/dialog.tsx';
import { UserName } from '#src/shell/ui/people/user-name.tsx';
import { ErrorLine } from '#src/shell/ui/status/error-line.tsx';
import { RowBlocks } from '#src/shell/ui/row-blocks.tsx';
import { useRun } from '#src/shell/ui/use-run.ts';
import { MAX_MEANING_LENGTH, MAX_TERM_LENGTH } from '#src/chat/timeline/fold/definitions/definition-tags.ts';
import { useCommunityPage } from '#src/community/view/community-page.ts';
import { judgePlaces } from '../shared-place.ts';
import type { Definition, DefinitionScope } from './fold-definitions.ts';
import { type DefinitionPlace, type Definitions, useDefinitions } from './use-definitions.ts';

const MESSAGES = messageDescriptorMap({
  title: { id: 'definitions.title', defaultMessage: 'Definitions' },
  disclosure: {
    id: 'definitions.disclosure',
    defaultMessage:
      'Matching definitions are included in your message and can be read by everyone who can read it. Existing messages keep the definition version they were sent with.',
  },
  auto: { id: 'definitions.auto', defaultMessage: 'Attach my definitions to matching words' },
  search: { id: 'definitions.search', defaultMessage: 'Search terms and word forms' },
  edit: { id: 'definitions.edit', defaultMessage: 'Edit' },
  remove: { id: 'definitions.remove', defaultMessage: 'Delete' },
  empty: { id: 'definitions.empty', defaultMessage: 'No definitions yet.' },
  noResults: { id: 'definitions.noResults', defaultMessage: 'No matching definitions.' },
  scope: { id: 'definitions.scope', defaultMessage: 'Dictionary' },
  term: { id: 'definitions.term', defaultMessage: 'Term' },
  forms: { id: 'definitions.forms', defaultMessage: 'Word forms, separated by commas' },
  meaning: { id: 'definitions.meaning', defaultMessage: 'Definition' },
  add: { id: 'definitions.add', defaultMessage: 'Add definition' },
  save: { id: 'definitions.save', defaultMessage: 'Save' },
  cancel: { id: 'definitions.cancel', defaultMessage: 'Cancel' },
  failed: { id: 'definitions.failed', defaultMessage: 'Could not save the definition.' },
});
const SCOPES = messageDescriptorMap({
  personal: { id: 'definitions.personal', defaultMessage: 'My definitions' },
  dialog: { id: 'definitions.dialog', defaultMessage: 'This dialogue' },
  channel: { id: 'definitions.channel', defaultMessage: 'This chat' },
  community: { id: 'definitions.community', defaultMessage: 'Community' },
});

export interface DefinitionsDialogProps {
  readonly onClose: () => void;
}

/** The user's own definitions of words, and those that members share in the open dialog or channel. */
export function DefinitionsDialog({ onClose }: DefinitionsDialogProps) {
  const { formatMessage, locale } = useAppIntl();
  const { me } = useCommunityPage();
  const place = useDefinitionPlace();
  const definitions = useDefinitions(place);
  const { error, isRunning, run } = useRun(formatMessage(MESSAGES.failed));
  const [search, setSearch] = useState('');
  const [editing, setEditing] = useState<Definition>();
  const { entries, save } = definitions;
  const wanted = search.trim().toLocaleLowerCase(locale);
  const isFound = ({ forms, term }: Definition) =>
    [term, ...forms].some((word) => word.toLocaleLowerCase(locale).includes(wanted));
  const shown = entries.filter(isFound);
  const title = formatMessage(MESSAGES.title);
  return (
    <Dialog open onOpenChange={(open) => !open && !isRunning && onClose()}>
      <ChromeDialogContent title={title}>
        <ChromeDialogHeader icon={<BookOpen />} title={title} description={formatMessage(MESSAGES.disclosure)} />
        <div className="grid grid-cols-1 gap-3">
          <AttachChoice />
          {entries.length > 0 && (
            <SearchField placeholder={formatMessage(MESSAGES.search)} value={search} onChange={setSearch} />
          )}
          {shown.length === 0 && (
            <p className="text-sm text-muted-foreground">
              {formatMessage(entries.length > 0 ? MESSAGES.noResults : MESSAGES.empty)}
            </p>
          )}
          <div className="max-h-72 overflow-y-auto empty:hidden">
            <RowBlocks items={shown} rowHeight="5rem" rowsStay>
              {(definition) => (
                <DefinitionItem
                  key={`${definition.author}:${definition.id}`}
                  definition={definition}
                  isOwn={definition.author === me}
                  isRunning={isRunning}
                  onEdit={() => setEditing(definition)}
                  onRemove={() =>
                    void run(async () => {
                      await save(definition, true);
                      if (editing?.id === definition.id) setEditing(undefined);
                    })
                  }
                />
              )}
            </RowBlocks>
          </div>
          <DefinitionForm
            key={editing?.version}
            place={place}
            editing={editing}
            canWriteForAll={definitions.canWriteForAll}
            isRunning={isRunning}
            error={error}
            onCancel={() => setEditing(undefined)}
            onSave={async (definition) => {
              const isSaved = (await run(() => save(definition))) === undefined;
              if (isSaved) setEditing(undefined);
              return isSaved;
            }}
          />
        </div>
      </ChromeDialogContent>
    </Dialog>
  );
}

/** The open dialog, or the open channel unless it is private. */
function useDefinitionPlace(): DefinitionPlace {
  const route = parseRoutePath(useLocation().pathname);
  const { channel, channels, control, view } = useCommunityPage();
  const isShared =
    view === 'channel' && channel && control && judgePlaces(channels, control)(channel.idHex) === 'shared';
  return {
    dialogId: route?.kind === 'tavrine' ? route.dialogId : undefined,
    channelId: isShared ? channel.idHex : undefined,
  };
}

function AttachChoice() {
  const { formatMessage } = useAppIntl();
  const { updateConfig } = useAppContext();
  const isOn = useSetting('definitionsAutoAttach');
  return (
    <label className="flex items-center gap-2.5 touch:min-h-11">
      <Checkbox
        checked={isOn}
        onCheckedChange={(checked) =>
          updateConfig((config) => ({ ...config, definitionsAutoAttach: checked === true }))
        }
      />
      {formatMessage(MESSAGES.auto)}
    </label>
  );
}

interface DefinitionItemProps {
  readonly definition: Definition;
  readonly isOwn: boolean;
  readonly isRunning: boolean;
  readonly onEdit: () => void;
  readonly onRemove: () => void;
}

function DefinitionItem({ definition, isOwn, isRunning, onEdit, onRemove }: DefinitionItemProps) {
  const { formatMessage } = useAppIntl();
  const { author, forms, meaning, scope, term } = definition;
  return (
    <li className="flex items-start gap-1 pb-3">
      <div className="min-w-0 flex-1 wrap-anywhere">
        <p className="font-semibold">{term}</p>
        <p className="text-xs text-muted-foreground">
          {formatMessage(SCOPES[scope])}
          {scope !== 'personal' && (
            <>
              {' · '}
              <UserName pubkey={author} />
            </>
          )}
        </p>
        <p className="whitespace-pre-wrap">{meaning}</p>
        {forms.length > 0 && <p className="text-sm text-muted-foreground">{forms.join(', ')}</p>}
      </div>
      {isOwn && (
        <>
          <IconButton label={formatMessage(MESSAGES.edit)} disabled={isRunning} onClick={onEdit}>
            <Pencil />
          </IconButton>
          <IconButton label={formatMessage(MESSAGES.remove)} disabled={isRunning} onClick={onRemove}>
            <Trash2 />
          </IconButton>
        </>
      )}
    </li>
  );
}

interface DefinitionFormProps {
  readonly place: DefinitionPlace;
  readonly editing: Definition | undefined;
  readonly canWriteForAll: boolean;
  readonly isRunning: boolean;
  readonly error: string | undefined;
  readonly onCancel: () => void;
  /** Resolves to whether the definition was saved. */
  readonly onSave: (definition: Parameters<Definitions['save']>[0]) => Promise<boolean>;
}

function DefinitionForm(props: DefinitionFormProps) {
  const { canWriteForAll, editing, error, isRunning, onCancel, onSave, place } = props;
  const { formatMessage } = useAppIntl();
  const id = useId();
  const [term, setTerm] = useState(editing?.term ?? '');
  const [forms, setForms] = useState(editing?.forms.join(', ') ?? '');
  const [meaning, setMeaning] = useState(editing?.meaning ?? '');
  const [scope, setScope] = useState<DefinitionScope>(editing?.scope ?? 'personal');
  const scopes = [
    'personal',
    ...(place.dialogId ? ['dialog'] : []),
    ...(place.channelId ? ['channel'] : []),
    ...(canWriteForAll ? ['community'] : []),
  ] as DefinitionScope[];
  const submit = async () => {
    const isSaved = await onSave({
      id: editing?.id ?? bytesToHex(randomBytes(32)),
      term: term.trim(),
      forms: forms
        .split(',')
        .map((form) => form.trim())
        .filter(Boolean),
      meaning: meaning.trim(),
      scope,
      ...(scope === 'dialog' && { dialogId: editing?.dialogId ?? place.dialogId }),
      ...(scope === 'channel' && { channelId: editing?.channelId ?? place.channelId }),
    });
    if (!isSaved) return;
    setTerm('');
    setForms('');
    setMeaning('');
    setScope('personal');
  };
  return (
    <form
      className="grid gap-2 border-t border-line pt-3"
      onSubmit={(event) => {
        event.preventDefault();
        if (!isRunning) void submit();
      }}
    >
      <Label htmlFor={id}>{formatMessage(MESSAGES.scope)}</Label>
      <Select
        value={scope}
        disabled={isRunning || editing !== undefined}
        onValueChange={(next) => setScope(next as DefinitionScope)}
      >
        <SelectTrigger id={id}>
          <SelectValue />
        </SelectTrigger>
        <SelectContent>
          {scopes.map((one) => (
            <SelectItem key={one} value={one}>
              {formatMessage(SCOPES[one])}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
      <Input
        value={term}
        required
        maxLength={MAX_TERM_LENGTH}
        autoComplete="off"
        readOnly={isRunning}
        aria-label={formatMessage(MESSAGES.term)}
        placeholder={formatMessage(MESSAGES.term)}
        onChange={(event) => setTerm(event.currentTarget.value)}
      />
      <Input
        value={forms}
        autoComplete="off"
        readOnly={isRunning}
        aria-label={formatMessage(MESSAGES.forms)}
        placeholder={formatMessage(MESSAGES.forms)}
        onChange={(event) => setForms(event.currentTarget.value)}
      />
      <Textarea
        value={meaning}
        required
        maxLength={MAX_MEANING_LENGTH}
        readOnly={isRunning}
        aria-label={formatMessage(MESSAGES.meaning)}
        placeholder={formatMessage(MESSAGES.meaning)}
        onChange={(event) => setMeaning(event.currentTarget.value)}
      />
      {error && <ErrorLine>{error}</ErrorLine>}
      <ChromeDialogFooter>
        {editing && (
          <Button variant="ghost" disabled={isRunning} onClick={onCancel}>
            {formatMessage(MESSAGES.cancel)}
          </Button>
        )}
        <Button type="submit" variant="primary" busy={isRunning} disabled={!term.trim() || !meaning.trim()}>
          {formatMessage(editing ? MESSAGES.save : MESSAGES.add)}
        </Button>
      </ChromeDialogFooter>
    </form>
  );
}
